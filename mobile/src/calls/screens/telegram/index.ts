import { t } from '../../../i18n';
import type { ScreenDef } from '../../../ui/stack';
import { TgCallScreen } from './call-panel';
import { TgGroupCallScreen } from './group-call-panel';

export { CallButtons } from './call-buttons';
export { TgCallOverlay } from './call-overlay';

export const telegramCallScreens = [
  { name: 'TgCall', region: 'pane', component: TgCallScreen, title: () => t('tg_call') },
  { name: 'TgGroupCall', region: 'pane', component: TgGroupCallScreen, title: () => t('tg_call') },
] satisfies readonly ScreenDef[];

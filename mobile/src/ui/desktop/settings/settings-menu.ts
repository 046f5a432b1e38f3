import { sessionReady } from '../../../core/services';
import { bridge } from '../../../desktop/bridge';
import { nav } from '../../nav';

/** The system menu's "Settings" opens the user's profile. */
export const listenSettingsMenu = () =>
  bridge().ui.onOpenSettings(() => {
    if (sessionReady()) nav.openSettings({ name: 'Profile' });
  });

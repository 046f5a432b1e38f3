import { sessionReady } from '../../../core/services';
import { bridge } from '../../../desktop/bridge';
import { nav } from '../../nav';

/** Opens the user's profile for "Settings" in the system's menu. */
export const listenSettingsMenu = () =>
  bridge().ui.onOpenSettings(() => {
    if (sessionReady()) nav.openSettings({ name: 'Profile' });
  });

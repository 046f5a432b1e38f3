import { ownerMarkStore, wipeDepartedOwners } from '../core/owner-marks';
import { windowShown } from '../desktop/window-shown';
import { startInstagramLifecycle, unlinkInstagram } from '../instagram';
import type { Services } from './services';

/** Lets the Instagram accounts follow the session. The site decides whose Instagram data leaves this computer. */
export const startInstagram = ({ api, session, realtime, instagram }: Services): (() => void) =>
  startInstagramLifecycle({
    session,
    realtime,
    windowShown,
    accounts: instagram.accounts,
    syncs: instagram.syncs,
    makeSync: instagram.makeSync,
    unlink: (igId) => unlinkInstagram(api, igId),
    wipeDeparted: (user) =>
      wipeDepartedOwners(
        {
          store: ownerMarkStore,
          accounts: instagram.accounts,
          ask: (owners) => api.post('/api/devices/telegram-owners', { owners }),
          stillCurrent: () => instagram.accounts.owner === user,
        },
        user,
      ),
  });

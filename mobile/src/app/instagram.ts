import { ownerMarkStore, wipeDepartedOwners } from '../core/owner-marks';
import { windowShown } from '../desktop/window-shown';
import { attachInstagramNotifications, startInstagramLifecycle, unlinkInstagram } from '../instagram';
import type { Services } from './services';

/** Opens and closes the Instagram accounts with the session. Also deletes other users' Instagram data if the site demands it. */
export function startInstagram({ api, session, realtime, instagram, telegram }: Services): () => void {
  const stopNotices = attachInstagramNotifications(instagram.accounts, session.state);
  const stopLife = startInstagramLifecycle({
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
          otherMessenger: telegram.accounts,
          ask: (owners) => api.post('/api/devices/telegram-owners', { owners }),
          stillCurrent: () => instagram.accounts.owner === user,
        },
        user,
      ),
  });
  return () => {
    stopNotices();
    stopLife();
  };
}

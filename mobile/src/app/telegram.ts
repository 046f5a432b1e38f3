import { ownerMarkStore, rememberOwner, wipeDepartedOwners } from '../core/owner-marks';
import { onTransportLost } from '../desktop/telegram';
import { windowShown } from '../desktop/window-shown';
import { startTelegramLifecycle, telegramUnavailable } from '../telegram';
import type { Services } from './services';

/** Opens and closes the Telegram accounts with the session. Also deletes other users' Telegram data if the site demands it. */
export function startTelegram({ api, session, telegram: { accounts, hub }, instagram }: Services): () => void {
  const forgetListener = session.onSignedIn(({ id }, mark) => {
    if (mark !== null) rememberOwner(ownerMarkStore, id, mark).catch(() => {});
  });
  if (!accounts || !hub) return forgetListener;
  const life = startTelegramLifecycle({
    session: { state: session.state, user: () => session.user() },
    accounts,
    hub,
    shown: windowShown,
    onTransportLost,
    onUnavailable: telegramUnavailable.set,
    afterStart: (owner) =>
      wipeDepartedOwners(
        {
          store: ownerMarkStore,
          accounts,
          otherMessenger: instagram.accounts,
          ask: (owners) => api.post('/api/devices/telegram-owners', { owners }),
          stillCurrent: () => accounts.owner === owner,
        },
        owner,
      ),
  });
  telegramUnavailable.setRetry(life.retry);
  return () => {
    life.stop();
    telegramUnavailable.setRetry(null);
    telegramUnavailable.set(false);
    forgetListener();
  };
}

import { services } from '../../core/services';
import { scheduleNotificationAsync } from '../../desktop/notifications';
import { t } from '../../i18n';
import { rowTitle } from '../list/row-texts';
import { Outbox } from './outbox';

/** How long a sign-out waits for what was just written. */
const SIGN_OUT_MS = 3000;

let present: Outbox | null = null;

/** The outbox of whoever is signed in. */
export const outbox = (): Outbox => (present ??= open());

/** Whether anything would go with the user that the site hasn't taken. */
export const hasUnsent = (): boolean => present !== null && present.entries.get().some(({ step }) => step !== 'sent');

function open(): Outbox {
  const { api, chats, files, session } = services();
  const made = new Outbox({
    api: api.forThisLogin(),
    chats,
    me: session.user()?.id ?? 0,
    files,
    unlockedKey: () => session.unlockedKey(),
  });
  const phase = () => session.state.get().phase;
  let last = phase();
  const stops = [
    session.onLock(() => made.lock()),
    session.state.subscribe(() => {
      if (phase() !== last && phase() === 'ready') void made.unlock();
      last = phase();
    }),
    session.onBeforeSignOut(() => made.settled(SIGN_OUT_MS)),
    made.onEvent(({ what, entry }) => {
      if (what === 'failed') tellOfFailure(entry.at.id);
    }),
    session.onReset(() => {
      for (const stop of stops) stop();
      made.close();
      present = null;
    }),
  ];
  return made;
}

/** Shown unless the chat is open. A locked window names nobody. */
function tellOfFailure(chat: string): void {
  const { chats, session } = services();
  const row = session.state.get().phase === 'ready' ? chats.row(chat) : undefined;
  const title = row ? rowTitle(row) : t('shell_source_ours');
  const data = { conversation_id: chat };
  void scheduleNotificationAsync({ identifier: `unsent-${chat}`, content: { title, body: t('message_not_sent'), data, sound: 'default' } });
}

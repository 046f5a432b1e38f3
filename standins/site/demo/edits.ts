import { validHistory } from '../../../mobile/src/chats/messages/payload';
import { ChatKeys, decryptPayload, encryptPayload, unwrapUserKey } from '../../../mobile/src/crypto';
import type { State } from '../state';
import { byLogin, passwordOf } from './people';

/** Marcus is a member of every chat that has an edited message. */
const READER = 'marcus';

/** Corrects the times of earlier versions in edited messages. They are encrypted, so shifting the demo's times can't reach them. */
export async function redateEdits(state: State): Promise<void> {
  const { id, key: record } = state.users.get(byLogin(READER).id)!;
  const keys = new ChatKeys(await unwrapUserKey(id, record!, passwordOf(READER)));
  try {
    for (const chat of state.conversations.values())
      for (const message of chat.messages.filter(({ edited_at }) => edited_at !== null)) {
        const { epoch, ciphertext, nonce, created_at } = message;
        await keys.load(chat.id, chat.members.get(id)!.keys);
        const key = keys.get(chat.id, epoch)!;
        const payload = await decryptPayload(key, chat.id, epoch, ciphertext!, nonce!);
        if (payload?.t !== 'text') throw new Error('An edited text of the demo does not open.');
        const history = validHistory(payload.history).map(({ text }) => ({ text, at: created_at }));
        Object.assign(message, await encryptPayload(key, chat.id, epoch, { ...payload, history }));
      }
  } finally {
    keys.forget();
  }
}

import { validHistory } from '../../../mobile/src/chats/messages/payload';
import { ChatKeys, decryptPayload, encryptPayload, unwrapUserKey } from '../../../mobile/src/crypto';
import type { State } from '../state';
import { byLogin, passwordOf } from './people';

/** He is in every chat that has an edited text. */
const READER = 'marcus';

/** An edited text carries the time of its first version inside the seal, where only a member can move it. */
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

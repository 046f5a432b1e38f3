import sodium from 'libsodium-wrappers-sumo';
import { ChatService } from '../../mobile/src/chats/chat-service';
import type { ConversationRow } from '../../mobile/src/chats/records';
import { encryptPayload, newChatKey, sealForAll } from '../../mobile/src/crypto';
import { type Bench, timed } from './bench';

const CHATS = 1000;

const listing: Bench = {
  name: 'open a list of 1,000 chats beside 1,000 bare sealed boxes',
  async run() {
    await sodium.ready;
    const { publicKey, privateKey } = sodium.crypto_box_keypair();
    const me = { id: 1, public_key: sodium.to_base64(publicKey, sodium.base64_variants.ORIGINAL) };
    const boxes: Uint8Array[] = [];
    const conversations: ConversationRow[] = [];
    for (let at = 0; at < CHATS; at++) {
      const id = `01jgb6qk4n8v2m5x7c9e0f${String(at).padStart(4, '0')}`;
      const key = await newChatKey();
      const sealed = await encryptPayload(key, id, 1, { t: 'text', text: `Some words of an **ordinary** length, for chat ${at}.` });
      const last = { deleted: false, kind: 'text', sender_id: 2, mine: false, names: { 2: 'Ann' }, epoch: 1, topic: null, created_at: at };
      const row = { id, type: 'group', saved: false, forum: false, keys: await sealForAll(key, 1, [me]), last: { ...last, ...sealed } };
      conversations.push(row as unknown as ConversationRow);
      boxes.push(sodium.crypto_box_seal(key, publicKey));
    }
    const answer = { conversations, avatars: {}, archived_count: 0 };
    const api = { get: async () => answer as never, post: async () => undefined as never };
    const ours: number[] = [];
    const bare: number[] = [];
    for (let run = 0; run < 15; run++) {
      // A service of its own each time: one that has read the list before has nothing to open.
      const chats = new ChatService(api, () => ({ userId: 1, publicKey, secretKey: privateKey.slice() }));
      ours.push(await timed(() => chats.refreshList()));
      bare.push(await timed(() => boxes.map((box) => sodium.crypto_box_seal_open(box, publicKey, privateKey))));
    }
    // The fastest run of each: whatever else the machine does can only add to them.
    return { figure: Math.min(...ours), limit: 1.5 * Math.min(...bare), unit: 'ms' };
  },
};

export const benches: Bench[] = [listing];

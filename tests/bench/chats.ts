import sodium from 'libsodium-wrappers-sumo';
import { ChatService } from '../../mobile/src/chats/list/chat-service';
import { stripFormatting } from '../../mobile/src/chats/messages/formatting';
import { firstLink } from '../../mobile/src/chats/messages/links';
import { linkRuns, mentionedIn } from '../../mobile/src/chats/messages/mentions';
import type { ConversationRow } from '../../mobile/src/chats/messages/records';
import { encryptPayload, newChatKey, sealForAll } from '../../mobile/src/crypto';
import { type Bench, medianOf, timed } from './bench';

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
      // Use a new service for each run: one that has loaded the list before has nothing left to decrypt.
      const chats = new ChatService(api, () => ({ userId: 1, publicKey, secretKey: privateKey.slice() }));
      ours.push(await timed(() => chats.refreshList()));
      bare.push(await timed(() => boxes.map((box) => sodium.crypto_box_seal_open(box, publicKey, privateKey))));
    }
    // Compare the fastest runs: other work on the machine can only slow them down.
    return { figure: Math.min(...ours), limit: 1.5 * Math.min(...bare), unit: 'ms' };
  },
};

/** A rule that looks ahead from every character would take thousands of times as long. */
const rules: Bench = {
  name: 'text rules on the worst 64,000 characters beside 50 ordinary texts',
  async run() {
    const units = [
      '**a ',
      '_a ',
      '||a|',
      '`` ',
      '``` a',
      'a_',
      '@a',
      '@a.',
      'https://a.example/( ',
      '**https://a',
      '_',
      ')',
      '. ',
      '`a',
      '«»',
    ];
    const hostile = [
      ...units.map((unit) => unit.repeat(64_000 / unit.length)),
      `https://a.example/${'_'.repeat(64_000)}x`,
      `https://a.example/${')'.repeat(64_000)}`,
    ];
    const members = [{ id: 2, name: 'Ann', login: 'ann' }];
    const time = (text: string) =>
      medianOf(3, () => [stripFormatting(text), firstLink(text), linkRuns(text, members, 1), mentionedIn(text, members, 1)]);
    const usual = await time('Some **bold** words, a link to https://a.example and @ann. '.repeat(1100));
    let worst = 0;
    for (const text of hostile) worst = Math.max(worst, await time(text));
    return { figure: worst, limit: 50 * usual, unit: 'ms' };
  },
};

export const benches: Bench[] = [listing, rules];

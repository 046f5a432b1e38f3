import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { ApiFailure } from '../../core/api-failure';
import { encryptPayload, newChatKey, sealForAll, sodiumReady, type UnlockedKey } from '../../crypto';
import { type ChatEvent, ChatService } from './chat-service';
import type { ConversationRow } from '../messages/records';

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
});
afterEach(() => {
  vi.useRealTimers();
});

const [A, B] = ['01jgb6qk4n8v2m5x7c9e0f3h1a', '01jgb6qk4n8v2m5x7c9e0f3h1b'];
const event = (what: string, conversation_id = A): ChatEvent => ({ conversation_id, what, message_id: null, actor_id: null });

/** A service whose requests are answered by the test. */
async function setUp() {
  const sodium = await sodiumReady();
  const pair = sodium.crypto_box_keypair();
  const chatKey = await newChatKey();
  const sealed = async (...epochs: number[]) => {
    const copies = epochs.map((epoch) =>
      sealForAll(chatKey, epoch, [{ id: 1, public_key: Buffer.from(pair.publicKey).toString('base64') }]),
    );
    return (await Promise.all(copies)).flat();
  };
  const requests: string[] = [];
  const handedOut: UnlockedKey[] = [];
  const state = {
    userId: 1 as number | null,
    pair,
    answer: async (path: string): Promise<unknown> => ({ id: path, epoch: 1, keys: [] }),
  };
  const get = (path: string) => {
    requests.push(path);
    return state.answer(path) as Promise<never>;
  };
  const chats = new ChatService({ get, post: get }, () => {
    if (state.userId === null) return null;
    const key = { userId: state.userId, publicKey: state.pair.publicKey, secretKey: state.pair.privateKey.slice() };
    handedOut.push(key);
    return key;
  });
  const row = async (id: string, given: Partial<ConversationRow> = {}) => {
    const last = { deleted: false, kind: 'text', sender_id: 1, mine: true, names: {}, epoch: 1, topic: null, created_at: 1 };
    const text = await encryptPayload(chatKey, id, 1, { t: 'text', text: `in ${id}` });
    return {
      id,
      type: 'direct',
      keys: await sealed(1),
      last: { ...last, ...text },
      unread: 1,
      muted_until: null,
      ...given,
    } as ConversationRow;
  };
  const list = async (...rows: ConversationRow[]) => ({ conversations: rows, avatars: { 1: 5 }, archived_count: 2 });
  return { chats, state, requests, sealed, row, list, handedOut };
}

const wiped = ({ secretKey }: UnlockedKey) => secretKey.every((byte) => byte === 0);

it('lists the chats with their last messages, and keeps the list after a failure', async () => {
  const { chats, state, row, list } = await setUp();
  state.answer = async () => list(await row(A), await row(B, { last: null }));
  await chats.refreshList();
  const good = chats.list.get();
  expect(good).toMatchObject({ previews: { [A]: `in ${A}`, [B]: '' }, avatars: { 1: 5 }, loaded: true, failed: false, archivedCount: 2 });
  expect(chats.unreadTotal()).toBe(2);

  state.answer = () => Promise.reject(new ApiFailure(0, 'network'));
  await chats.refreshList(true);
  await expect(chats.refreshList()).rejects.toMatchObject({ code: 'network' });
  expect(chats.list.get()).toEqual({ ...good, failed: true });

  // Unchanged rows stay the same objects, so only the changed ones are rendered again.
  state.answer = async () => list(good.rows[0]!, { ...good.rows[1]!, unread: 0 });
  await chats.refreshList();
  expect([chats.list.get().failed, chats.row(A) === good.rows[0], chats.row(B) === good.rows[1]]).toEqual([false, true, false]);

  // While the app is locked, nothing is decrypted and no key is kept.
  state.userId = null;
  chats.forgetKeys();
  await chats.refreshList();
  expect(chats.list.get().previews).toEqual({ [A]: 'Encrypted message', [B]: 'Encrypted message' });
});

it('reloads the list once after a burst of events, and notifies listeners at once', async () => {
  const { chats, requests, state, list } = await setUp();
  state.answer = () => list();
  const heard: string[] = [];
  chats.onEvent(({ what }) => heard.push(`1 ${what}`));
  const stop = chats.onEvent(({ what }) => heard.push(`2 ${what}`));
  for (const what of ['message', 'edit']) {
    chats.handleEvent(event(what));
    await vi.advanceTimersByTimeAsync(299);
  }
  stop();
  chats.readHere(A, 'm', 1);
  expect(heard).toEqual(['1 message', '2 message', '1 edit', '2 edit', '1 read']);
  expect(requests).toEqual([]);
  await vi.advanceTimersByTimeAsync(300);
  expect(requests).toEqual(['/api/conversations']);
});

it('ignores responses from before a reset or a newer response', async () => {
  const { chats, state, row, list, handedOut } = await setUp();
  const answers: ((answer: unknown) => void)[] = [];
  state.answer = () => new Promise((resolve) => void answers.push(resolve));
  const loads = [chats.refreshList(true), chats.refreshList(true)];
  answers[1]!(await list(await row(A, { unread: 0 })));
  await loads[1];
  answers[0]!(await list(await row(A, { unread: 7 })));
  await loads[0];
  expect(chats.row(A)!.unread).toBe(0);

  const late = [chats.refreshList(), chats.detail(A)];
  chats.reset();
  answers[2]!(await list(await row(A)));
  answers[3]!({ id: A, epoch: 1, keys: [] });
  await Promise.all(late);
  expect(chats.list.get()).toMatchObject({ rows: [], loaded: false });
  expect(handedOut.every(wiped)).toBe(true);
  void chats.detail(A);
  expect(answers).toHaveLength(5);
});

it('caches details until an event reports a change', async () => {
  const { chats, requests } = await setUp();
  const detail = (id: string) => `/api/conversations/${id}`;
  await chats.detail(A);
  await chats.detail(B);
  chats.handleEvent(event('keys'));
  await chats.detail(A);
  await chats.detail(B);
  await chats.detail(B, true);
  expect(requests).toEqual([detail(A), detail(B), detail(A), detail(B)]);
});

it('requests a missing chat key only once', async () => {
  const { chats, state, requests, sealed, handedOut } = await setUp();
  let keys = await sealed(3);
  state.answer = async () => ({ epoch: 3, keys });
  const has = async (epoch: number) => (await chats.chatKey(A, epoch)) !== null;
  // A new member has the current key, but none of the earlier ones.
  expect([await has(1), await has(2), await has(3), await has(9), await has(9)]).toEqual([false, false, true, false, false]);
  expect(requests).toHaveLength(2);
  keys = await sealed(2, 3);
  chats.handleEvent(event('keys'));
  expect([await has(2), requests.length]).toEqual([true, 3]);

  state.userId = null;
  expect([await has(3), requests.length]).toEqual([false, 3]);
  // Another user, or a new key of the same user: the old chat keys must be overwritten.
  const { pair } = state;
  for (const next of [{ userId: 2 }, { pair: (await sodiumReady()).crypto_box_keypair() }]) {
    Object.assign(state, { userId: 1, pair });
    const held = (await chats.chatKey(A, 3))!;
    Object.assign(state, next);
    chats.chatKeys();
    expect([held.every((byte) => byte === 0), handedOut.slice(0, -1).every(wiped), wiped(handedOut.at(-1)!)]).toEqual([true, true, false]);
  }
});

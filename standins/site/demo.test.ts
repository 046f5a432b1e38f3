import { serialize } from 'node:v8';
import { beforeAll, expect, test } from 'vitest';
import { ChatKeys, type MessagePayload, decryptFile, decryptPayload, unwrapUserKey } from '../../mobile/src/crypto';
import { Colleague } from './colleague';
import { demoLogins, demoState } from './demo';
import { startColleagues } from './demo/live';
import { startSite } from './server';
import type { Conversation, Message, State } from './state';

const NOW = Math.floor(Date.now() / 1000);
let state: State;
beforeAll(async () => {
  state = await demoState(NOW);
}, 120_000);

interface Opened {
  chat: Conversation;
  message: Message;
  payload: MessagePayload | null;
}

/** Everything that one person can read, with nothing but their password. */
async function openAll(login: string): Promise<Opened[]> {
  const user = [...state.users.values()].find((one) => one.login === login)!;
  const key = await unwrapUserKey(user.id, user.key!, demoLogins.find((one) => one.login === login)!.password);
  const keys = new ChatKeys(key);
  const opened: Opened[] = [];
  for (const chat of state.conversations.values()) {
    const me = chat.members.get(user.id);
    if (!me) continue;
    await keys.load(chat.id, me.keys);
    for (const message of chat.messages) {
      const { epoch, ciphertext, nonce } = message;
      if (ciphertext === null || nonce === null) continue;
      opened.push({ chat, message, payload: await decryptPayload(keys.get(chat.id, epoch)!, chat.id, epoch, ciphertext, nonce) });
    }
  }
  return opened;
}

test('the demo opens for its people, and says nothing to the site', async () => {
  const opened = [...(await openAll('marcus')), ...(await openAll('olena'))];
  expect(opened.filter(({ payload }) => payload === null)).toEqual([]);
  expect(opened.length).toBeGreaterThan(14_000);
  expect(new Set(opened.flatMap(({ payload }) => payload?.t ?? []))).toEqual(new Set(['text', 'image', 'file', 'poll']));

  const seen = serialize(state);
  const texts = opened
    .flatMap(({ payload }, at) => (payload?.t === 'text' && at % 97 === 0 ? [payload.text] : []))
    .filter((text) => text.length > 12);
  expect(texts.length).toBeGreaterThan(100);
  // The serializer writes texts in one of two encodings.
  expect(texts.filter((text) => seen.includes(text, 0, 'latin1') || seen.includes(text, 0, 'utf16le') || seen.includes(text))).toEqual([]);

  for (const { message, payload } of opened) {
    if (payload?.t !== 'file' && payload?.t !== 'image') continue;
    const file = await decryptFile(message.stream!, payload.key, payload.size);
    const start = { 'image/jpeg': '\u00ff\u00d8\u00ff', 'application/pdf': '%PDF', 'audio/wav': 'RIFF' }[payload.type] ?? '';
    expect([payload.name, Buffer.from(file).toString('latin1').startsWith(start)]).toEqual([payload.name, true]);
    expect(Buffer.from(message.stream!).includes(Buffer.from(file.subarray(0, 16)))).toBe(false);
  }
}, 60_000);

test('the demo lives until now, whenever it is started', async () => {
  const later = await demoState(NOW + 5 * 86_400 + 7200);
  const newest = (of: State) => Math.max(...[...of.conversations.values()].map(({ messages }) => messages.at(-1)!.created_at));
  expect(newest(later) - newest(state)).toBe(5 * 86_400 + 7200);
  for (const { messages } of later.conversations.values())
    expect(messages).toEqual(messages.toSorted((one, other) => one.created_at - other.created_at));
  const hour = (of: State) => new Date([...of.conversations.values()][0]!.messages[5000]!.created_at * 1000).getHours();
  expect(hour(later)).toBe(hour(state));
});

test('people of the demo answer what is meant for them', async () => {
  const site = await startSite({ state });
  const stop = await startColleagues(site, (login) => site.control.code(login), 0);
  const { login, password } = demoLogins[0]!;
  const marcus = await Colleague.signIn({ ...site, login, password, code: () => site.control.code(login) });
  const ask = async (chat: string, text: string) => {
    await marcus.say(await marcus.chat(chat), text);
    const { sender_id, payload } = await marcus.hear();
    return [site.state.users.get(sender_id!)!.login, payload];
  };
  expect(await ask('daniel', 'Hello Daniel')).toEqual(['daniel', { t: 'text', text: 'Hello! 👋' }]);
  expect(await ask('Studio', 'Дякую, @taras')).toEqual(['taras', { t: 'text', text: 'Завжди прошу.' }]);
  const secret = (await marcus.read(await marcus.chat('taras'))).findLast(({ kind }) => kind === 'secret')!.secret!;
  expect(await marcus.openSecret(secret.id, 'brass-kettle-1871')).toMatchObject({
    kind: 'text',
    text: expect.stringContaining('31, 7, 22'),
  });
  marcus.close();
  stop();
  await site.close();
}, 60_000);

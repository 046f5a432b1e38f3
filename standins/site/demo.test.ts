/*
 * Checks that the generated demo is encrypted, keeps its times in order, is rebuilt when its code
 * changes, and has colleagues who answer. The state is built once before the tests; the first test
 * decrypts it as two of its people, and the last one gives the same object to a running site and
 * writes messages there. The tests in between make their own data and change only the time zone or
 * a temporary folder, which they put back when they finish.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { serialize } from 'node:v8';
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { ChatKeys, type MessagePayload, decryptFile, decryptPayload, unwrapUserKey } from '../../mobile/src/crypto';
import { SiteClient } from './client';
import { Colleague } from './colleague';
import { demoLogins, demoState } from './demo';
import { GROUPS } from './demo/chats-groups';
import { SEALED_AT, untilNow } from './demo/clock';
import { startColleagues } from './demo/live';
import { olderMessages } from './demo/older-messages';
import { byLogin, passwordOf } from './demo/people';
import { createRandom } from './demo/random';
import { readScript } from './demo/script';
import { sourceHash } from './demo/source-hash';
import { ICONS } from './routes/topics';
import { startSite } from './server';
import type { Conversation, Message, State } from './state';

/**
 * Whole seconds, taken once, so that the shared state and the loop over a day start from the same
 * moment.
 */
const NOW = Math.floor(Date.now() / 1000);
let state: State;
beforeAll(async () => {
  state = await demoState(NOW);
});

interface Opened {
  chat: Conversation;
  message: Message;
  payload: MessagePayload | null;
}

/** Decrypts everything that a user can read, with only their password. */
async function openAll(login: string): Promise<Opened[]> {
  const user = [...state.users.values()].find((one) => one.login === login)!;
  // The password unwraps the user's key, that key opens the chat keys stored in the user's own
  // membership, and the message's epoch picks the right one of those. No other secret goes in,
  // which is what the first test relies on.
  const key = await unwrapUserKey(user.id, user.key!, demoLogins.find((one) => one.login === login)!.password);
  const keys = new ChatKeys(key);
  const opened: Opened[] = [];
  for (const chat of state.conversations.values()) {
    const me = chat.members.get(user.id);
    // Without a membership there are no chat keys to load, so other people's chats are left out.
    if (!me) continue;
    await keys.load(chat.id, me.keys);
    for (const message of chat.messages) {
      const { epoch, ciphertext, nonce } = message;
      // A message without ciphertext has nothing to decrypt and must not count as a failure.
      if (ciphertext === null || nonce === null) continue;
      // A payload of null is kept, so that the test can list the messages that failed to open.
      opened.push({ chat, message, payload: await decryptPayload(keys.get(chat.id, epoch)!, chat.id, epoch, ciphertext, nonce) });
    }
  }
  return opened;
}

test('the demo can be decrypted by its people, but not by the site', async () => {
  // A chat with both people in it, such as Studio, is opened once with each one's keys, so its
  // messages count twice in the totals below.
  const opened = [...(await openAll('marcus')), ...(await openAll('olena'))];
  expect(opened.filter(({ payload }) => payload === null)).toEqual([]);
  expect(opened.length).toBeGreaterThan(14_000);
  // Comparing sets works both ways: each of the four kinds must occur, and no fifth kind may.
  expect(new Set(opened.flatMap(({ payload }) => payload?.t ?? []))).toEqual(new Set(['text', 'image', 'file', 'poll']));
  const edited = opened.filter(({ message }) => message.edited_at !== null);
  expect(edited.length).toBeGreaterThan(0);
  // `toMatchObject` compares the length of arrays too, so an edited message must hold exactly one
  // earlier version. Its time is inside the encrypted payload and still has to equal `created_at`
  // after the demo's times were shifted.
  for (const { message, payload } of edited) expect(payload).toMatchObject({ history: [{ at: message.created_at }] });
  // The site accepts only these icons, also when a topic is renamed.
  expect(ICONS).toEqual(expect.arrayContaining(GROUPS.flatMap(({ topics = [] }) => topics.map(({ icon }) => icon))));

  // The whole state as bytes: everything that the site holds about the demo, not just its
  // messages.
  const seen = serialize(state);
  // Takes the texts at positions 0, 97, 194 and so on of everything opened, because searching the
  // whole state for each text would be slow. Texts of 12 characters or fewer are left out, since
  // they could also occur by chance or in a name.
  const texts = opened
    .flatMap(({ payload }, at) => (payload?.t === 'text' && at % 97 === 0 ? [payload.text] : []))
    .filter((text) => text.length > 12);
  // Without this, an empty sample would let the next check pass.
  expect(texts.length).toBeGreaterThan(100);
  // The serializer writes texts in one of two encodings.
  expect(texts.filter((text) => seen.includes(text, 0, 'latin1') || seen.includes(text, 0, 'utf16le') || seen.includes(text))).toEqual([]);

  for (const { message, payload } of opened) {
    if (payload?.t !== 'file' && payload?.t !== 'image') continue;
    const file = await decryptFile(message.stream!, payload.key, payload.size);
    // Each file must begin with the signature of its declared type. Latin-1 turns every byte into
    // one character, so the bytes can be compared as text.
    const start = { 'image/jpeg': '\u00ff\u00d8\u00ff', 'application/pdf': '%PDF', 'audio/wav': 'RIFF' }[payload.type] ?? '';
    // The name is on both sides only so that a failure shows which file it was.
    expect([payload.name, Buffer.from(file).toString('latin1').startsWith(start)]).toEqual([payload.name, true]);
    // The first 16 bytes of the readable file must not occur anywhere in the stored one.
    expect(Buffer.from(message.stream!).includes(Buffer.from(file.subarray(0, 16)))).toBe(false);
  }
});

test('the demo reaches up to now, and keeps its order at any hour and in any time zone', async () => {
  onTestFinished(() => void vi.unstubAllEnvs());
  // The reference is made in UTC, so that `getUTCHours` gives the hour which a message should keep
  // in every zone.
  vi.stubEnv('TZ', 'UTC');
  const { conversations } = await demoState(SEALED_AT);
  const written = [...conversations.values()].flatMap(({ messages }) => messages.map(({ created_at }) => created_at));
  // Messages may share a second. Duplicates must go, because the check for rising times is strict.
  const times = [...new Set(written)].sort((one, other) => one - other);
  // The newest message that is more than 18 hours (64,800 seconds) older than the end of the demo.
  // Its hour of the day must survive the shift.
  const yesterday = times.findLast((time) => time < SEALED_AT - 18 * 3600)!;
  // Besides UTC these are 14 hours ahead, 11 hours behind, and an offset that isn't a whole hour
  // (5:45).
  for (const zone of ['UTC', 'Pacific/Kiritimati', 'Pacific/Pago_Pago', 'Asia/Kathmandu']) {
    vi.stubEnv('TZ', zone);
    // Half-hour steps through one day: 48 moments in each zone, 192 in all.
    for (let now = NOW; now < NOW + 86_400; now += 1800) {
      const move = untilNow(now);
      const moved = times.map(move);
      // `now` and `zone` are part of the compared object so that a failure names the case. The
      // newest message must lie before `now`, by less than 300 seconds.
      expect({
        now,
        zone,
        rising: moved.every((time, at) => time > (moved[at - 1] ?? 0)),
        fresh: moved.at(-1)! < now && moved.at(-1)! > now - 300,
        hour: new Date(move(yesterday) * 1000).getHours(),
      }).toEqual({ now, zone, rising: true, fresh: true, hour: new Date(yesterday * 1000).getUTCHours() });
    }
  }
});

test('a script gives the same times in any time zone', () => {
  onTestFinished(() => void vi.unstubAllEnvs());
  const timesIn = (zone: string) => {
    vi.stubEnv('TZ', zone);
    // The generator starts from the same seed for each zone. One shared by both runs would draw
    // different numbers the second time, and the times would differ for that reason alone.
    const [plan, random] = [GROUPS[0]!, createRandom(1)];
    return [...readScript(plan.script, SEALED_AT, random).rows, ...olderMessages(plan, 100, SEALED_AT, undefined, random)].map(
      ({ at }) => at,
    );
  };
  // These zones are 25 hours apart, so they never share a calendar date. Any use of local time
  // would show.
  expect(timesIn('Pacific/Kiritimati')).toEqual(timesIn('Pacific/Pago_Pago'));
});

test('the cached demo is made anew when any code that it depends on changes', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'stamp-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  await mkdir(join(folder, 'formats'));
  const stampAfter = async (name: string, text: string) => {
    await writeFile(join(folder, name), text);
    // The hash is always taken from `demo.ts`, whichever file was written, so a change counts only
    // if the imports lead to it.
    return sourceHash(join(folder, 'demo.ts'));
  };
  // An import over several lines, and from a folder, which has to be resolved to its `index.ts`.
  await stampAfter('demo.ts', "import {\n  seal,\n} from './formats';");
  await stampAfter('formats/index.ts', "export * from './labels';");
  // This closes a circle: demo, formats, labels, and back to demo. Following the imports must
  // still come to an end.
  const first = await stampAfter('formats/labels.ts', "import '../demo';");
  // Nothing imports `other.ts`, so the hash stays the same.
  expect(await stampAfter('other.ts', '')).toBe(first);
  // The changed file is two steps away from `demo.ts` and is reached through a re-export.
  expect(await stampAfter('formats/labels.ts', "import '../demo'; export const LABEL = 2;")).not.toBe(first);
});

test('people of the demo answer messages and calls meant for them', async () => {
  const site = await startSite({ state });
  const stop = await startColleagues(site, (login) => site.control.code(login), 0);
  const { login, password } = demoLogins[0]!;
  const marcus = await Colleague.signIn({ ...site, login, password, code: () => site.control.code(login) });
  // Sends a text and takes the next message that arrives as its answer. Calls must therefore be
  // awaited one after the other, or the answers could be mixed up.
  const ask = async (chat: string, text: string) => {
    await marcus.say(await marcus.chat(chat), text);
    const { sender_id, payload } = await marcus.nextMessage();
    return [site.state.users.get(sender_id!)!.login, payload];
  };
  // "Hello" makes this a greeting, and the first English greeting is expected. In the group below,
  // Taras is mentioned and thanked in Ukrainian, so the first Ukrainian reply to thanks is
  // expected.
  expect(await ask('daniel', 'Hello Daniel')).toEqual(['daniel', { t: 'text', text: 'Hello! 👋' }]);
  expect(await ask('Studio', 'Дякую, @taras')).toEqual(['taras', { t: 'text', text: 'Завжди прошу.' }]);
  const call = await marcus.phone.call(await marcus.chat('daniel'));
  await expect.poll(() => site.state.calls.get(call.id)?.batches.length).toBe(2);
  await marcus.phone.hangUp(call);
  const secret = (await marcus.read(await marcus.chat('taras'))).findLast(({ kind }) => kind === 'secret')!.secret!;
  expect(await marcus.openSecret(secret.id, 'brass-kettle-1871')).toMatchObject({
    kind: 'text',
    text: expect.stringContaining('31, 7, 22'),
  });

  // Once somebody has signed in as Daniel, his script neither reads nor answers. Sofia's answer shows that his would have come by then.
  await new SiteClient(site.port, site.publicOrigin).signIn('daniel', passwordOf('daniel'), () => site.control.code('daniel'));
  // Read after Daniel's sign-in, so that the requests of the sign-in itself don't count as
  // activity of his script.
  const since = site.control.log().at(-1)!.n;
  await marcus.say(await marcus.chat('daniel'), 'Hello again');
  expect((await ask('sofia', 'Hello'))[0]).toBe('sofia');
  expect(site.control.log(since).filter(({ user, method }) => user === byLogin('daniel').id && method === 'POST')).toEqual([]);
  marcus.close();
  stop();
  await site.close();
});

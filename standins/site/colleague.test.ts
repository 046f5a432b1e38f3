import { afterAll, beforeAll, expect, test } from 'vitest';
import { Colleague } from './colleague';
import { Refused } from './colleague-client';
import { type RunningSite, startSite } from './server';
import { addUser, emptyState } from './state';

let site: RunningSite;
let [anna, boris, vera]: Colleague[] = [];

beforeAll(async () => {
  const state = emptyState();
  const logins = ['anna', 'boris', 'vera'];
  for (const login of logins) addUser(state, { login, name: login, password: 'a long password' });
  site = await startSite({ state });
  const options = { port: site.port, publicOrigin: site.publicOrigin, password: 'a long password' };
  // All three sign in for the first time and create their keys.
  [anna, boris, vera] = await Promise.all(
    logins.map((login) => Colleague.signIn({ ...options, login, code: () => site.control.code(login) })),
  );
});
afterAll(async () => {
  for (const one of [anna, boris, vera]) one?.close();
  await site.close();
});

test('two people talk, and each reads what the other wrote', async () => {
  const chat = await anna!.newDirect('boris');
  await Promise.all([boris!.typing(chat), boris!.typing(chat)]);
  const stop = boris!.answer(({ payload }) => (payload?.t === 'text' ? `${payload.text} to you too` : null));
  await anna!.say(chat, 'Good morning');
  expect((await anna!.nextMessage()).payload).toEqual({ t: 'text', text: 'Good morning to you too' });
  stop();

  const photo = await anna!.photo(chat, 'harbour', 'From here');
  const seen = await boris!.nextMessage(({ id }) => id === photo);
  expect(seen.payload).toMatchObject({ t: 'image', name: 'harbour.jpg', caption: 'From here', w: 720, h: 480 });
  expect([...(await boris!.open(seen)).subarray(0, 3)]).toEqual([0xff, 0xd8, 0xff]);

  const own = (await anna!.read(chat))[0]!;
  await anna!.edit(own, 'Good evening');
  await boris!.react(chat, own.id, '👍');
  expect((await boris!.read(chat))[0]).toMatchObject({
    payload: { text: 'Good evening', history: [{ text: 'Good morning', at: own.created_at }] },
    reactions: [{ emoji: '👍', count: 1, mine: true }],
  });
});

test('a removed member cannot read new messages, and a new member cannot read older ones', async () => {
  const chat = await anna!.newGroup('Plans', ['boris']);
  await anna!.say(chat, 'For Boris');
  await anna!.removeMembers(chat, ['boris']);
  await expect(boris!.read(chat)).rejects.toThrow(Refused);
  await anna!.addMembers(chat, ['vera']);
  await anna!.say(chat, 'For Vera, @vera');
  const texts = async (who: Colleague) =>
    (await who.read(chat)).flatMap(({ kind, payload }) => (kind === 'text' ? [payload && 'text' in payload ? payload.text : null] : []));
  expect(await texts(vera!)).toEqual([null, 'For Vera, @vera']);
  expect(await texts(anna!)).toEqual(['For Boris', 'For Vera, @vera']);

  const poll = await vera!.poll(chat, 'When?', ['Now', 'Later']);
  await anna!.vote(chat, poll, [1]);
  expect((await vera!.read(chat)).at(-1)).toMatchObject({ kind: 'poll', poll: { counts: { 1: 1 }, voters: 1 } });
  const copy = await vera!.forward((await vera!.read(chat)).at(-2)!, await vera!.newDirect('boris'), 'anna');
  expect((await boris!.nextMessage(({ id }) => id === copy)).payload).toEqual({ t: 'text', text: 'For Vera, @vera', fwd: 'anna' });
});

test('a secret can only be opened with its password', async () => {
  const chat = await anna!.newDirect('vera');
  const bytes = new TextEncoder().encode('a key');
  const lines = [
    await anna!.secret(chat, 'the long password', 'The safe is open'),
    await anna!.secret(chat, 'the long password', { name: 'key.txt', type: 'text/plain', bytes }),
  ];
  const cards = (await vera!.read(chat)).filter(({ id }) => lines.includes(id)).map(({ secret }) => secret!.id);
  await expect(vera!.openSecret(cards[0]!, 'another password')).rejects.toMatchObject({
    code: 'wrong_password',
    body: { attempts_left: 4 },
  });
  expect(await vera!.openSecret(cards[0]!, 'the long password')).toEqual({ kind: 'text', text: 'The safe is open' });
  const file = await vera!.openSecret(cards[1]!, 'the long password');
  if (file.kind !== 'file') throw new Error('not a file');
  expect([file.manifest.name, await file.download()]).toEqual(['key.txt', bytes]);
  await expect(file.download()).rejects.toThrow();
});

test('colleagues accept and decline calls', async () => {
  const chat = await anna!.chat('boris');
  const outcome = async (id: string) => (await anna!.client.get<{ call: { outcome: string | null } }>(`/api/calls/${id}`)).call.outcome;
  boris!.phone.reception = () => 'decline';
  const refused = await anna!.phone.call(chat);
  await expect.poll(() => outcome(refused.id)).toBe('declined');
  boris!.phone.reception = () => 'accept';
  const taken = await anna!.phone.call(chat);
  // One batch has the offer and one the answer. Two echoes send each other no more signals.
  await expect.poll(() => site.state.calls.get(taken.id)?.batches.length).toBe(2);
  await anna!.phone.hangUp(taken);
  expect(await outcome(taken.id)).toBe('answered');
});

test('a colleague reconnects after a lost connection and signs in again after an expired session', async () => {
  const chat = await anna!.newDirect('boris');
  site.control.realtime({ drop: true, user: 'boris' });
  site.control.moveClock(13 * 3600);
  await anna!.pin(chat, null);
  await anna!.say(chat, 'Still there?');
  const heard = boris!.nextMessage(({ payload }) => payload?.t === 'text' && payload.text === 'Hello again');
  // Events during the gap are lost, as for every client. So repeat the message until one is heard.
  const repeated = setInterval(() => void anna!.say(chat, 'Hello again').catch(() => {}), 300);
  expect((await heard).sender_id).toBe(anna!.id);
  clearInterval(repeated);
});

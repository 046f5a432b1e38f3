import { afterAll, beforeAll, expect, test } from 'vitest';
import type { SiteClient } from './client';
import { bytes, CLAIM, ids, secretHead, type SmallSite, startSmallSite } from './fixture';

let site: SmallSite;
beforeAll(async () => {
  site = await startSmallSite();
});
afterAll(() => site.close());

const chat = `/api/conversations/${ids.group}`;
const newLine = async (): Promise<string> => (await site.anna.post(`${chat}/secret-line`)).body.id;
const send = async (line: string) => (await site.anna.post('/api/messages', secretHead(line))).body.id as string;
const card = async (who: SiteClient, line: string) => {
  const { body } = await who.get(`${chat}/messages`);
  return body.messages.find(({ id }: { id: string }) => id === line);
};

test('others see a secret once its first copy is sent, and each side gets its own view', async () => {
  const { anna, boris, vera } = site;
  const line = await newLine();
  expect([(await card(anna, line)).secret, await card(boris, line)]).toEqual([null, undefined]);
  const copy = await send(line);
  expect((await card(anna, line)).secret).toMatchObject({ id: copy, state: 'active', direction: 'out', openable: false });
  expect((await card(boris, line)).secret).toMatchObject({ id: copy, state: 'active', direction: 'in', openable: true });
  expect((await boris.get(`/api/messages/${copy}/params`)).body).toMatchObject({ kind: 'text', sealed_key: bytes(80) });

  const open = (who: SiteClient, token = CLAIM) => who.post(`/api/messages/${copy}/open`, { claim_token: token });
  expect([(await open(vera)).status, (await open(anna)).status]).toEqual([404, 200]);
  expect((await card(anna, line)).recipients).toEqual([{ opened: false }]);
  expect((await open(boris)).body.envelope).toMatchObject({ v: 4, ciphertext: bytes(40) });
  expect((await card(anna, line)).recipients).toEqual([{ opened: true }]);

  await boris.post(`/api/messages/${copy}/delete`);
  expect((await card(anna, line)).secret).toMatchObject({ state: 'ended', end_reason: 'deleted', ended_by: 'other' });
  expect((await open(boris)).status).toBe(404);
});

test('a copy is erased after five wrong passwords, and when it expires', async () => {
  const { anna, boris, control } = site;
  const [guessed, late] = [await newLine(), await newLine()];
  const copy = await send(guessed);
  await send(late);
  const answers = [];
  for (let at = 0; at < 6; at++)
    answers.push((await boris.post(`/api/messages/${copy}/open`, { claim_token: String(at).repeat(43) })).body);
  const wrong = (attempts_left: number) => ({ error: 'wrong_password', attempts_left });
  expect(answers).toEqual([wrong(4), wrong(3), wrong(2), wrong(1), { error: 'locked' }, { error: 'locked' }]);
  control.moveClock(601);
  expect([(await card(anna, guessed)).secret.state, (await card(boris, late)).secret.state]).toEqual(['locked', 'expired']);
  expect([...site.state.secrets.values()].filter(({ envelope }) => envelope)).toEqual([]);
});

test('a secret without copies is deleted completely; strangers and second copies are refused', async () => {
  const { anna, boris } = site;
  const line = await newLine();
  const outcomes = [];
  for (const body of [secretHead(line, 3), secretHead(line, 1), secretHead(line), secretHead(line)])
    outcomes.push((await anna.post('/api/messages', body)).body.error);
  expect(outcomes).toEqual(['invalid_recipient', 'invalid_recipient', undefined, 'invalid_recipient']);
  expect((await boris.post('/api/messages', secretHead(line, 1))).body.error).toBe('not_found');
  const empty = await newLine();
  await anna.post(`${chat}/messages/${empty}/delete`);
  expect(await card(anna, empty)).toBeUndefined();
});

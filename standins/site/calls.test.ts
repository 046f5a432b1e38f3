/*
 * These tests run a small site and check calls through its HTTP API and one realtime socket. They
 * share one site, started once, so users, past calls and the clock carry over from test to test
 * and the order matters. Time passes when a test moves the site's clock, which is how calls ring
 * out, go silent or are forgotten. The second test leaves Boris disabled, and the third begins by
 * enabling him and signing him in again.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { SiteClient } from './client';
import { bytes, ids, PASSWORD, type SmallSite, startSmallSite } from './fixture';

let site: SmallSite;
beforeAll(async () => {
  site = await startSmallSite();
});
afterAll(() => site.close());

/**
 * The nonce depends only on `byte`, so two batches made with the same byte count as repeats in
 * `addBatch`.
 */
const batch = (byte: number) => ({ ciphertext: bytes(40), nonce: Buffer.alloc(24, byte).toString('base64') });
const place = async (who: SiteClient, chat: string = ids.direct) =>
  (await who.post(`/api/conversations/${chat}/calls`, { video: false })).body;
/**
 * Gives undefined when the response has no call, for example after a refusal.
 */
const end = async (who: SiteClient, id: string, body = {}) => (await who.post(`/api/calls/${id}/end`, body)).body.call?.outcome;

test('a direct call connects two people, and each way to end it has its own outcome', async () => {
  const { anna, boris } = site;
  const socket = await boris.socket();
  await boris.join(socket, 'private-user.2');
  const { call } = await place(anna);
  expect((await socket.next('call')).data).toEqual({ what: 'ring', call_id: call.id });
  expect((await boris.get('/api/calls/current')).body.call).toMatchObject({ id: call.id, outgoing: false, peer: { id: 1, name: 'Anna' } });
  expect((await boris.post(`/api/calls/${call.id}/accept`)).body.call).toMatchObject({ state: 'active', outcome: null });

  // The second, identical batch is a retry after a lost response.
  for (const [who, byte] of [
    [anna, 1],
    [anna, 1],
    [boris, 2],
  ] as const)
    await who.post(`/api/calls/${call.id}/signal`, batch(byte));
  // Three posts leave two batches: the repeated nonce is dropped before an id is given, so Boris's
  // batch gets id 2, not 3.
  const { signals } = (await boris.get(`/api/calls/${call.id}/signals?after=0`)).body;
  expect(signals.map(({ id, nonce }: { id: number; nonce: string }) => [id, nonce])).toEqual([
    [1, batch(1).nonce],
    [2, batch(2).nonce],
  ]);
  expect((await boris.get(`/api/calls/${call.id}/signals?after=1`)).body.signals).toHaveLength(1);
  // The array is evaluated in order, so Anna ends the call first. Boris's `failed` comes too late,
  // because `endCall` leaves an ended call as it is.
  expect([await end(anna, call.id), await end(boris, call.id, { failed: true })]).toEqual(['answered', 'answered']);
  socket.close();

  // Each run places a new call from Anna, which works only if the previous one has ended: a caller
  // who is still ringing gets `already_in_call`.
  const ended = async (finish: (id: string) => Promise<unknown>) => {
    const { id } = (await place(anna)).call;
    await finish(id);
    return (await anna.get(`/api/calls/${id}`)).body.call.outcome;
  };
  expect(await ended((id) => end(anna, id))).toBe('cancelled');
  expect(await ended((id) => end(boris, id))).toBe('declined');
  expect(await ended((id) => end(boris, id, { failed: true }))).toBe('failed');
  expect(await ended(async () => site.control.moveClock(46))).toBe('missed');
  // Both people call each other at once: the second call ends as busy.
  const { call: first } = await place(anna);
  // Anna's call is still ringing. Boris may call her anyway, since being called doesn't block a
  // caller, but her own outgoing call makes her busy.
  site.control.moveClock(2);
  expect((await place(boris)).call).toMatchObject({ state: 'ended', outcome: 'busy' });
  await boris.post(`/api/calls/${first.id}/accept`);
  // 61 seconds without a request exceed `SILENCE_S` (60), so `tidyCalls` ends the active call as
  // answered. It has to run before the next read, because `callOf` would renew `used_at`.
  site.control.moveClock(61);
  expect((await anna.get(`/api/calls/${first.id}`)).body.call.outcome).toBe('answered');

  const rows = (await boris.get(`/api/conversations/${ids.direct}/messages`)).body.messages;
  // Newest first, by the time each call ended: the busy call ended at once, before the answered
  // one that was placed earlier.
  const outcomes = ['answered', 'busy', 'missed', 'failed', 'declined', 'cancelled', 'answered'];
  expect(rows.map(({ kind, system }: { kind: string; system: { outcome: string } }) => [kind, system.outcome])).toEqual(
    outcomes.map((outcome) => ['call', outcome]),
  );
  // Here the busy call comes first, as it was placed last. Seven calls at three per page make
  // three pages. `closeTo(61, -1)` accepts a difference of less than 5 seconds.
  const past = (await boris.get('/api/calls/history?page=1&per_page=3')).body;
  expect(past.data).toMatchObject([
    { direction: 'out', status: 'missed', duration_s: null },
    { direction: 'in', status: 'answered', duration_s: expect.closeTo(61, -1), kind: 'voice' },
    { direction: 'in', status: 'missed' },
  ]);
  expect(past.meta).toEqual({ page: 1, last_page: 3 });
  // `endCall` alerts only the callee, so the busy call that Boris placed can't be one of these
  // two.
  expect((await boris.get('/api/notifications')).body.data.map(({ type }: { type: string }) => type)).toEqual([
    'call.missed',
    'call.missed',
  ]);
});

test('a call is hidden from other users, and requests that come too late are refused', async () => {
  const { anna, boris, vera } = site;
  const { call } = await place(anna);
  const path = `/api/calls/${call.id}`;
  // An empty object still counts as a body, so `{}` sends a POST and only undefined sends a GET.
  const refused = async (who: SiteClient, to: string, body?: object) => {
    const answer = await (body ? who.post(to, body) : who.get(to));
    return `${answer.status} ${answer.body.error}`;
  };
  // All cases run against the same ringing call, and none may change it, because Boris accepts it
  // afterwards.
  const cases: [SiteClient, string, object | undefined, string][] = [
    [vera, path, undefined, '404 not_found'],
    [vera, `${path}/signals?after=0`, undefined, '404 not_found'],
    [vera, `${path}/end`, {}, '404 not_found'],
    [vera, `/api/conversations/${ids.direct}/calls`, { video: true }, '404 not_found'],
    [anna, `${path}/accept`, {}, '403 forbidden'],
    [anna, `/api/conversations/${ids.direct}/calls`, { video: true }, '409 already_in_call'],
    [boris, `/api/conversations/${ids.group}/calls`, { video: true }, '422 direct_only'],
  ];
  for (const [who, to, body, answer] of cases) expect([to, await refused(who, to, body)]).toEqual([to, answer]);
  await boris.post(`${path}/accept`, {});
  expect(await refused(boris, `${path}/accept`, {})).toBe('409 call_gone');
  await end(anna, call.id);
  expect(await refused(boris, `${path}/signal`, batch(3))).toBe('409 call_gone');
  // One second more than `KEPT_S`, so the ended call is deleted and even its callee gets
  // `not_found`.
  site.control.moveClock(601);
  expect(await refused(boris, path)).toBe('404 not_found');
  site.control.changeUser('boris', { disabled: true });
  expect(await refused(anna, `/api/conversations/${ids.direct}/calls`, { video: true })).toBe('409 peer_unavailable');
});

test('a group call ends when its last member leaves or times out', async () => {
  const { anna, boris, vera } = site;
  site.control.changeUser('boris', { disabled: false });
  await boris.signIn('boris', PASSWORD, () => site.control.code('boris'));
  const path = `/api/conversations/${ids.group}/group-call`;
  site.control.change({ group_calls: false });
  expect((await anna.post(path)).body.error).toBe('group_calls_off');
  // With room for one, Anna fills the call by starting it, and Boris is refused until the limit is
  // raised.
  site.control.change({ group_calls: true, max_in_call: 1 });
  const status = async () => (await boris.get(path)).body;
  expect(await status()).toEqual({ call: null, enabled: true });
  const { call, url, token } = (await anna.post(path)).body;
  expect([url, token.split('.')]).toEqual(['wss://chat.tessarine.example', [expect.any(String), expect.any(String), expect.any(String)]]);
  expect((await boris.post(path)).body.error).toBe('call_full');
  expect((await vera.get(path)).body.error).toBe('not_found');
  site.control.change({ max_in_call: 32 });
  expect((await boris.post(path)).body.call.id).toBe(call.id);
  await boris.post(`/api/group-calls/${call.id}/hand`, { up: true });
  expect((await status()).call.members).toEqual([
    { id: 1, hand: false },
    { id: 2, hand: true },
  ]);
  expect((await boris.post(`/api/conversations/${ids.direct}/calls`, { video: false })).body.error).toBe('already_in_call');
  // Boris renews his place after 40 seconds. After 30 more, Anna has been silent for 70 seconds
  // and is dropped, while Boris has been silent for only 30 and stays.
  site.control.moveClock(40);
  expect((await boris.post(`/api/group-calls/${call.id}/stay`)).body).toEqual({ in_call: true });
  site.control.moveClock(30);
  expect((await status()).call.members).toEqual([{ id: 2, hand: true }]);
  expect((await anna.post(`/api/group-calls/${call.id}/stay`)).body).toEqual({ in_call: false });
  // Anna is free to call again, but Boris is still in the group call, so her call to him ends as
  // busy.
  expect((await place(anna)).call.outcome).toBe('busy');
  await boris.post(`/api/group-calls/${call.id}/leave`);
  expect(await status()).toEqual({ call: null, enabled: true });
  const last = async (who: SiteClient) =>
    (await who.get('/api/calls/history')).body.data.find(({ kind }: { kind: string }) => kind === 'group');
  expect([await last(anna), await last(boris)]).toMatchObject([
    { kind: 'group', direction: 'out', status: 'answered', duration_s: expect.closeTo(70, -1) },
    { kind: 'group', direction: 'in' },
  ]);
});

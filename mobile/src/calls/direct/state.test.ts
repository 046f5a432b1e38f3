import { expect, test } from 'vitest';
import { ulidToUuid } from '../call-uuid';
import { callReducer, type CallState, type CallStateEvent, IDLE_CALL, type ServerCall } from './state';

const record = (given: Partial<ServerCall> = {}): ServerCall => ({
  id: 'one',
  conversation_id: 'chat',
  epoch: 1,
  state: 'ringing',
  outcome: null,
  outgoing: false,
  video: false,
  peer: { id: 2, name: 'Boris' },
  ice_servers: [],
  ...given,
});
const after = (...events: CallStateEvent[]): CallState => events.reduce(callReducer, IDLE_CALL);

const outgoing = record({ outgoing: true });
const server = (given: Partial<ServerCall>): CallStateEvent => ({ type: 'server', call: record(given) });
const placed: CallStateEvent = { type: 'placed', call: outgoing };
const ringing: CallStateEvent = { type: 'ringing', call: record() };
const link = (state: string, at = 5): CallStateEvent => ({ type: 'link', state, at });
const ended = (outcome: string, mine = false) => server({ state: 'ended', outcome, outgoing: mine });
const active = (mine = false) => server({ state: 'active', outgoing: mine });

test('a call goes through its phases, and a text says how it ended', () => {
  const cases: [string, CallStateEvent[], string, string | null][] = [
    ['rings at the other side', [placed], 'outgoing', null],
    ['was accepted', [placed, active(true)], 'connecting', null],
    ['talks', [placed, active(true), link('connected')], 'connected', null],
    ['lost the link', [placed, active(true), link('connected'), link('reconnecting')], 'reconnecting', null],
    ['the line is busy', [{ type: 'placed', call: record({ state: 'ended', outcome: 'busy' }) }], 'ended', 'call_busy'],
    ['gave up', [placed, ended('cancelled', true)], 'ended', 'call_no_answer'],
    ['the caller gave up', [ringing, ended('cancelled')], 'ended', 'call_ended'],
    ['was not heard', [ringing, ended('missed')], 'ended', 'call_no_answer'],
    ['was refused', [placed, ended('declined', true)], 'ended', 'call_declined'],
    ['never connected', [placed, active(true), ended('failed', true)], 'ended', 'call_failed'],
    ['another device answered', [ringing, active()], 'ended', 'call_elsewhere'],
    ['another device answered and is done', [ringing, ended('answered')], 'ended', 'call_elsewhere'],
    ['another device was faster', [ringing, { type: 'answering' }, { type: 'answer_failed' }, active()], 'ended', 'call_elsewhere'],
    ['own answer under way', [ringing, { type: 'answering' }, active()], 'connecting', null],
    ['forgotten by the site', [placed, { type: 'gone' }], 'ended', 'call_ended'],
    ['put away', [placed, { type: 'gone' }, { type: 'closed' }], 'idle', null],
    ['a new one after the end', [placed, { type: 'gone' }, ringing], 'incoming', null],
  ];
  for (const [name, events, phase, text] of cases) {
    const state = after(...events);
    expect([name, state.phase, state.ended]).toEqual([name, phase, text]);
  }
  expect(after(placed, active(true), link('connected', 5), link('reconnecting'), link('connected', 9)).connectedAt).toBe(5);
});

test('an event that does not apply returns the same state, so that no view is updated', () => {
  const talking = after(placed, active(true), link('connected'));
  const over = after(placed, { type: 'gone' });
  const cases: [CallState, CallStateEvent][] = [
    [talking, ringing],
    [talking, server({ id: 'other', state: 'ended' })],
    [talking, { type: 'answer_failed' }],
    [talking, { type: 'closed' }],
    [over, ended('failed')],
    [over, link('connected')],
    [after(ringing), link('connected')],
    [IDLE_CALL, { type: 'gone' }],
  ];
  for (const [state, event] of cases) expect(callReducer(state, event), event.type).toBe(state);
});

test('a ULID becomes the UUID of the same 128 bits', () => {
  for (const [ulid, uuid] of [
    ['01ARZ3NDEKTSV4RRFFQ69G5FAV', '01563e3a-b5d3-d676-4c61-efb99302bd5b'],
    ['01arz3ndektsv4rrffq69g5fav', '01563e3a-b5d3-d676-4c61-efb99302bd5b'],
    ['0'.repeat(26), '00000000-0000-0000-0000-000000000000'],
    [`7${'Z'.repeat(25)}`, 'ffffffff-ffff-ffff-ffff-ffffffffffff'],
  ] as const)
    expect(ulidToUuid(ulid)).toBe(uuid);
  for (const wrong of [`8${'0'.repeat(25)}`, `0${'U'.repeat(25)}`, '0'.repeat(25), `${'0'.repeat(26)}\n`])
    expect(() => ulidToUuid(wrong)).toThrow('Not a ULID.');
});

import { expect, it } from 'vitest';
import { callLine, callRows, callRowText } from '../list/call-rows';
import { canDelete, canEdit, lastEditable, predecessorId, readByOthers, toRead, visible } from './feed';
import type { MessagePayload } from '../../crypto';
import { feedRows, topDay } from '../../ui/feed-rows';
import { entryGroupable, entryId, groupCalls, timeline } from './timeline';
import type { MessageRow } from '../messages/records';

/** Noon on a day in spring, in the computer's time zone. */
const NOON = new Date(2025, 2, 7, 12).getTime() / 1000;

const message = (id: string, given: Partial<MessageRow> = {}): MessageRow => ({
  id,
  sender_id: 1,
  kind: 'text',
  deleted: false,
  epoch: 1,
  ciphertext: null,
  nonce: null,
  created_at: NOON,
  edited: false,
  edited_at: null,
  expires_at: null,
  reply_to: null,
  thread_root_id: null,
  topic_id: null,
  reactions: [],
  thread: null,
  system: null,
  secret: null,
  recipients: [],
  payload: { t: 'text', text: id },
  ...given,
});
const photo = (id: string, i: number, given: Partial<MessageRow> = {}) =>
  message(id, { payload: { t: 'image', name: id, type: 'image/png', size: 1, key: '', album: { id: '0123abcd', i, n: 10 } }, ...given });
/** Another client's mistake: only files and images can be in an album. */
const strayText = (id: string) =>
  message(id, { payload: { t: 'text', text: id, album: { id: '0123abcd', i: 1, n: 10 } } as MessagePayload });
const gone = (id: string, sender_id = 1) => message(id, { sender_id, deleted: true, payload: null });
const call = (id: string, outcome: string, given: Partial<MessageRow> = {}) =>
  message(id, { kind: 'call', payload: null, system: { outcome, seconds: 65.4, video: false }, ...given });

it('groups the pictures of an album', () => {
  const ids = (rows: MessageRow[]) => timeline(rows).map((entry) => ('album' in entry ? entry.album.map(({ id }) => id) : entryId(entry)));
  const cases: [rows: MessageRow[], entries: unknown[]][] = [
    [
      [photo('b', 1), photo('a', 0), message('c')],
      [['a', 'b'], 'c'],
    ],
    [[photo('a', 0), gone('b'), gone('c'), photo('d', 1)], [['a', 'd']]],
    [
      [photo('a', 0), gone('b', 2), photo('c', 1)],
      [['a'], 'b', ['c']],
    ],
    [
      [photo('a', 0), gone('b'), message('c')],
      [['a'], 'b', 'c'],
    ],
    [
      [photo('a', 0), photo('b', 1, { sender_id: 2 })],
      [['a'], ['b']],
    ],
    [
      [photo('a', 0), strayText('b')],
      [['a'], 'b'],
    ],
    [Array.from({ length: 11 }, (_, at) => photo(String.fromCodePoint(97 + at), at % 10)), [[...'abcdefghij'], ['k']]],
  ];
  for (const [rows, entries] of cases) expect(ids(rows)).toEqual(entries);
});

it('groups bubbles and separates days', () => {
  const midnight = new Date(2025, 2, 8).getTime() / 1000;
  const rows = [
    message('a'),
    message('b', { created_at: NOON + 300 }),
    message('c', { created_at: NOON + 601 }),
    message('d', { created_at: NOON + 601, sender_id: 2 }),
    call('e', 'missed', { created_at: NOON + 602, sender_id: 2 }),
    message('f', { created_at: NOON + 602, sender_id: null }),
    message('g', { created_at: NOON + 602, sender_id: null }),
    message('h', { created_at: midnight - 30 }),
    call('i', 'missed', { created_at: midnight - 1 }),
    call('j', 'missed', { created_at: midnight }),
    message('k', { created_at: midnight + 30 }),
  ];
  const list = feedRows(groupCalls(timeline(rows)), entryGroupable, entryId);
  const brief = list.map((row) =>
    row.kind === 'day' ? row.key : `${row.position.first ? '(' : ''}${row.key}${row.position.last ? ')' : ''}`,
  );
  expect(brief).toEqual([
    'day:2025-3-7',
    '(a',
    'b)',
    '(c)',
    '(d)',
    '(calls:e)',
    '(f)',
    '(g)',
    '(h)',
    '(calls:i)',
    'day:2025-3-8',
    '(calls:j)',
    '(k)',
  ]);
  const onScreen = list.toReversed().map((item, index) => ({ index, item }));
  expect([topDay(onScreen.slice(2, 5), entryGroupable), topDay(onScreen, entryGroupable), topDay([], entryGroupable)]).toEqual([
    midnight - 30,
    null,
    null,
  ]);
});

it('describes calls in lines', () => {
  const video = { system: { outcome: 'missed', seconds: 0, video: true } };
  const calls = [
    call('a', 'missed', { created_at: NOON }),
    call('b', 'cancelled', { created_at: NOON + 60 }),
    call('c', 'missed', video),
    call('d', 'answered'),
    call('e', 'cancelled', { sender_id: 9 }),
    call('f', 'busy', { sender_id: 9 }),
  ];
  expect(callRows(calls, 9).map(callRowText)).toEqual([
    '2 missed calls · 12:00–12:01',
    'Missed video call · 12:00',
    'Incoming call · 1:05 · 12:00',
    'Cancelled call · 12:00',
    'Unanswered call · 12:00',
  ]);
  expect(calls.slice(2, 5).map(callLine)).toEqual(['Missed call', 'Call · 1:05', 'Missed call']);
});

it('finds read, editable, deletable and expired messages of a feed', () => {
  const mine = message('b');
  const feed = { more: false, readBy: { 1: 'z', 2: 'b', 3: null }, messages: [message('a', { sender_id: 2 }), mine, call('c', 'missed')] };
  expect([readByOthers(feed, mine), readByOthers(feed, message('c')), readByOthers({ ...feed, readBy: { 1: 'z' } }, mine)]).toEqual([
    true,
    false,
    false,
  ]);
  expect([toRead(feed, 1), toRead(feed, 2), predecessorId(feed, 'b'), predecessorId(feed, 'a'), predecessorId(feed, 'x')]).toEqual([
    'a',
    'c',
    'a',
    null,
    null,
  ]);
  expect(lastEditable(feed.messages, 1)).toBe(mine);
  expect([canEdit(mine, 2), canEdit(photo('a', 0), 1), canEdit({ ...mine, payload: null }, 1)]).toEqual([false, false, false]);
  const group = (role: 'admin' | 'member') => ({ type: 'group', role }) as const;
  expect([canDelete(mine, 1, group('member')), canDelete(mine, 2, group('admin')), canDelete(mine, 2, group('member'))]).toEqual([
    true,
    true,
    false,
  ]);
  expect([canDelete(mine, 2, { type: 'direct', role: 'member' }), canDelete(call('c', 'missed'), 1, group('admin'))]).toEqual([
    false,
    false,
  ]);
  const timed = { ...feed, messages: [message('a', { expires_at: 10 }), message('b', { expires_at: 11 })] };
  expect(visible(timed, 10).map(({ id }) => id)).toEqual(['b']);
});

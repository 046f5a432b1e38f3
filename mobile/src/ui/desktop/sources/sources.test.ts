import { expect, test } from 'vitest';
import type { ConversationRow } from '../../../chats';
import type { IgDirectThread } from '../../../ig-core';
import type { TgChatRow } from '../../../tg-core';
import { rowAt } from '../../row-window';
import { revealOffset } from './source-bar';
import {
  accountLabel,
  filterSections,
  flatten,
  inFolder,
  instagramRows,
  oursRows,
  sections,
  sourceInfos,
  telegramRows,
  unreadChats,
  validSource,
  type SectionSources,
  type SourceLabels,
} from './sources';
import { filterRows } from './sources-search';

const labels: SourceLabels = {
  all: 'All',
  ours: 'Team',
  oursShort: 'Tm',
  tgShort: (number) => `TG ${number}`,
  tgSection: (name) => `Telegram · ${name}`,
  igShort: (number) => `IG ${number}`,
  igSection: (name) => `Instagram · ${name}`,
};

const team = (id: string, rest: Partial<ConversationRow> = {}) =>
  ({ id, type: 'group', title: id, saved: false, archived: false, unread: 0, muted_until: null, last_at: 1, ...rest }) as ConversationRow;
const tg = (id: number, title: string, rest: Partial<TgChatRow> = {}) =>
  ({ account: 'ann', id, title, kind: 'private', unread: 0, markedUnread: false, time: 5, ...rest }) as TgChatRow;
const ig = (id: string, title: string, rest: Partial<IgDirectThread> = {}) =>
  ({ account: 'shop', id, title, unread: 0, group: false, lastAt: 7999, ...rest }) as IgDirectThread;

const ann = { key: 'ann', name: ' Ann  Lee ', phone: '44700', ready: true };

test('every account has a source button with its names and its number of unread chats', () => {
  const accounts = [
    { ...ann, key: 'a' },
    ann,
    { key: 'b', name: '', phone: '49', ready: false },
    { key: 'c', name: '', phone: '', ready: true },
  ];
  const infos = sourceInfos(accounts, { ours: 2.7, telegram: { a: -3, ann: 4, b: Number.NaN } }, labels, {
    accounts: [{ key: 'shop', username: '' }],
    unread: { shop: 1 },
  });
  expect(infos.map(({ key, label, short, full, unread }) => [key, label, short, full, unread])).toEqual([
    ['all', 'All', 'All', 'All', 7],
    ['tsn', 'Team', 'Tm', 'Team', 2],
    ['tg:a', 'Ann', 'TG 1', 'Telegram · Ann  Lee (+44700)', 0],
    ['tg:ann', 'Ann', 'TG 2', 'Telegram · Ann  Lee (+44700)', 4],
    ['tg:b', '+49', 'TG 3', 'Telegram · +49 (+49)', 0],
    ['tg:c', '?', 'TG 4', 'Telegram · ?', 0],
    ['ig:shop', '@?', 'IG 1', 'Instagram · @?', 1],
  ]);
  expect(accountLabel(ann)).toBe('Ann');
});

test('the source of a removed account falls back to all sources', () => {
  const cases = [
    ['tg:ann', 'tg:ann'],
    ['tg:gone', 'all'],
    ['ig:shop', 'ig:shop'],
    ['ig:ann', 'all'],
    ['tsn', 'tsn'],
    ['all', 'all'],
  ] as const;
  for (const [stored, shown] of cases) expect(validSource(stored, [ann], [{ key: 'shop' }])).toBe(shown);
});

test('muted, archived and silent chats do not count as unread', () => {
  const rows = [
    team('heard', { unread: 3, unread_quiet: 2 }),
    team('quiet', { unread: 3, unread_quiet: 3 }),
    team('muted', { unread: 5, muted_until: 101 }),
    team('muted before', { unread: 5, muted_until: 99 }),
    team('archived', { unread: 2, archived: true }),
  ];
  expect(unreadChats(rows, 100)).toBe(2);
});

test('each quick filter keeps its kinds of chats', () => {
  const rows = [
    ...oursRows([team('group', { unread: 1 }), team('direct', { type: 'direct' }), team('archived', { archived: true })]),
    ...telegramRows([
      tg(1, 'private'),
      tg(2, 'bot', { kind: 'bot' }),
      tg(3, 'supergroup', { kind: 'supergroup' }),
      tg(4, 'channel', { kind: 'channel', markedUnread: true }),
    ]),
    ...instagramRows([ig('t1', 'one', { unread: 1 }), ig('t2', 'many', { group: true })]),
  ];
  const kept = (filter: Parameters<typeof inFolder>[1]) => rows.filter((row) => inFolder(row, filter)).map(({ key }) => key);
  expect(kept('all')).toEqual(['tsn:group', 'tsn:direct', 'tg:ann:1', 'tg:ann:2', 'tg:ann:3', 'tg:ann:4', 'ig:shop:t1', 'ig:shop:t2']);
  expect(kept('unread')).toEqual(['tsn:group', 'tg:ann:4', 'ig:shop:t1']);
  expect(kept('personal')).toEqual(['tsn:direct', 'tg:ann:1', 'tg:ann:2', 'ig:shop:t1']);
  expect(kept('groups')).toEqual(['tsn:group', 'tg:ann:3', 'ig:shop:t2']);
});

test('sections can be collapsed, but a search looks into all of them', () => {
  const given: SectionSources = {
    ours: [team('Budget')],
    telegram: [tg(1, 'Бюджет'), tg(2, 'Zoe')],
    accounts: [ann, { key: 'new', name: 'New', phone: '', ready: false }],
    collapsed: { 'tg:ann': true },
    unread: { ours: 1, telegram: { ann: 2 } },
    labels,
    instagram: { rows: [ig('t1', 'lina')], accounts: [{ key: 'shop', username: 'shop' }], unread: {} },
  };
  const shown = (query: string, filter: Parameters<typeof filterSections>[2] = 'all') =>
    flatten(filterSections(sections(given), query, filter)).map((entry) =>
      entry.type === 'header' ? `${entry.section.title} ${entry.section.unread}` : entry.row.key,
    );
  expect(shown('')).toEqual(['Team 1', 'tsn:Budget', 'Telegram · Ann 2', 'Instagram · @shop 0', 'ig:shop:t1']);
  expect(shown(' БЮДЖЕТ ')).toEqual(['Telegram · Ann 2', 'tg:ann:1']);
  expect(shown('', 'groups')).toEqual(['Team 1', 'tsn:Budget', 'Telegram · Ann 2', 'Instagram · @shop 0']);
});

test('a search finds names however their apostrophe is typed, and colleagues by login', () => {
  const peer = { id: 1, name: 'Мар\u02BCяна', login: 'maria', public_key: null };
  const rows = [team('x', { type: 'direct', peer }), team("O'Neill & co"), team('Other')];
  const cases = [
    ["мар'яна", ['x']],
    ['мар\u2019яна', ['x']],
    ['MARI', ['x']],
    ['o\u2019neill', ["O'Neill & co"]],
    ['o', ["O'Neill & co", 'Other']],
    ['яна maria', []],
    ['nobody', []],
  ] as const;
  const folder = { id: 1, name: 'F', conversation_ids: ['Other'] };
  const keys = (query: string) => filterRows(oursRows(rows), { query, folder }).map(({ key }) => key);
  for (const [query, found] of cases) expect(keys(query)).toEqual(found.map((id) => `tsn:${id}`));
  expect(keys(' ')).toEqual(['tsn:Other']);
});

test('a source button that is cut off scrolls into view, with some room beside it', () => {
  const cases = [
    [{ x: 100, width: 50 }, 0, null],
    [{ x: 180, width: 50 }, 0, 40],
    [{ x: 100, width: 50 }, 95, 90],
    [{ x: 4, width: 50 }, 40, 0],
    [{ x: 4, width: 50 }, 0, null],
  ] as const;
  for (const [button, offset, expected] of cases) expect(revealOffset(button, 200, offset)).toBe(expected);
});

test('the row at a scroll position', () => {
  const starts = [0, 30, 96, 162];
  for (const [place, row] of [
    [-5, 0],
    [0, 0],
    [29, 0],
    [30, 1],
    [95, 1],
    [161, 2],
    [900, 3],
  ] as const)
    expect(rowAt(starts, place)).toBe(row);
});

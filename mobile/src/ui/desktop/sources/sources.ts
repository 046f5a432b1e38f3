import { audibleUnread, mutedNow, type ConversationRow } from '../../../chats';
import type { IgDirectThread } from '../../../ig-core';
import type { TgChatRow } from '../../../tg-core';
import type { ChatTarget } from '../../nav';
import type { QuickFilter, SourceKey } from '../shell-store';
import { search, searchText } from './sources-search';

/** A Telegram account, as far as the chat list needs it. */
export interface TgAccountInfo {
  key: string;
  name: string;
  /** Digits without the plus sign. */
  phone: string;
  /** False until its sign-in is done. */
  ready: boolean;
}

export interface IgAccountInfo {
  key: string;
  username: string;
}

/** One source button. */
export interface SourceInfo {
  key: SourceKey;
  kind: 'all' | 'tsn' | 'tg' | 'ig';
  label: string;
  /** For the narrow rail. */
  short: string;
  /** The long name, for tooltips and screen readers. */
  full: string;
  /** Counts chats, not messages. */
  unread: number;
}

interface Row<Source, Record> {
  source: Source;
  /** Unique in the whole list. */
  key: string;
  /** Seconds since 1970. */
  time: number;
  /** The text that a search looks at, prepared in advance: folding thousands of titles at each key press would be slow. */
  text: string | null;
  row: Record;
}
/** A chat of any source. */
export type SourceRow =
  | Row<'tsn', ConversationRow>
  | (Row<'tg', TgChatRow> & { account: string })
  | (Row<'ig', IgDirectThread> & { account: string });

/** One source's part of the list of all chats. */
export interface ListSection {
  source: SourceKey;
  title: string;
  unread: number;
  collapsed: boolean;
  rows: readonly SourceRow[];
}

export type ListEntry = { type: 'header'; section: ListSection } | { type: 'row'; row: SourceRow };

export interface SourceLabels {
  all: string;
  ours: string;
  oursShort: string;
  tgShort(number: number): string;
  tgSection(name: string): string;
  igShort(number: number): string;
  igSection(name: string): string;
}

/** The number of unread chats by account key. */
export type UnreadCounts = Readonly<Record<string, number>>;

const count = (given: number | undefined): number => (given !== undefined && Number.isFinite(given) && given > 0 ? Math.trunc(given) : 0);

/** The first word of the name, or the phone number. */
export const accountLabel = ({ name, phone }: Pick<TgAccountInfo, 'name' | 'phone'>): string =>
  name.trim().split(/\s+/)[0] || (phone ? `+${phone}` : '?');

/** The source buttons in their order. */
export function sourceInfos(
  telegram: readonly TgAccountInfo[],
  unread: { ours: number; telegram: UnreadCounts },
  labels: SourceLabels,
  instagram: { accounts: readonly IgAccountInfo[]; unread: UnreadCounts } = { accounts: [], unread: {} },
): readonly SourceInfo[] {
  const tg = telegram.map((account, at): SourceInfo => {
    const label = accountLabel(account);
    const name = account.name.trim() || label;
    return {
      key: `tg:${account.key}`,
      kind: 'tg',
      label,
      short: labels.tgShort(at + 1),
      full: labels.tgSection(account.phone ? `${name} (+${account.phone})` : name),
      unread: count(unread.telegram[account.key]),
    };
  });
  const ig = instagram.accounts.map(({ key, username }, at): SourceInfo => {
    const label = `@${username || '?'}`;
    return {
      key: `ig:${key}`,
      kind: 'ig',
      label,
      short: labels.igShort(at + 1),
      full: labels.igSection(label),
      unread: count(instagram.unread[key]),
    };
  });
  const { all, ours, oursShort } = labels;
  const team: SourceInfo = { key: 'tsn', kind: 'tsn', label: ours, short: oursShort, full: ours, unread: count(unread.ours) };
  const accounts = [team, ...tg, ...ig];
  const total = accounts.reduce((sum, info) => sum + info.unread, 0);
  return [{ key: 'all', kind: 'all', label: all, short: all, full: all, unread: total }, ...accounts];
}

/** The source, or "all" if its account no longer exists. */
export function validSource(
  source: SourceKey,
  telegram: readonly { key: string }[],
  instagram: readonly { key: string }[] = [],
): SourceKey {
  const here = { tg: telegram, ig: instagram }[source.slice(0, 2)];
  return !here || source[2] !== ':' || here.some(({ key }) => key === source.slice(3)) ? source : 'all';
}

/** The number of team chats with unread messages, without archived and muted chats and silent messages. */
export const unreadChats = (rows: readonly ConversationRow[], now = Date.now() / 1000): number =>
  rows.filter((row) => !row.archived && !mutedNow(row.muted_until, now) && audibleUnread(row) > 0).length;

/** The row of each record. An unchanged record keeps its row, so that it isn't rendered again. */
const made = new WeakMap<object, SourceRow>();
function rowsOf<Record extends object>(records: readonly Record[], make: (record: Record) => SourceRow): readonly SourceRow[] {
  return records.map((record) => {
    const old = made.get(record);
    if (old) return old;
    const row = make(record);
    made.set(record, row);
    return row;
  });
}

export const oursRows = (rows: readonly ConversationRow[]): readonly SourceRow[] =>
  rowsOf(
    rows.filter(({ archived }) => !archived),
    (row) => ({ source: 'tsn', key: `tsn:${row.id}`, time: row.last_at ?? 0, text: searchText('tsn', row), row }),
  );

export const telegramRows = (rows: readonly TgChatRow[]): readonly SourceRow[] =>
  rowsOf(rows, (row) => ({
    source: 'tg',
    account: row.account,
    key: `tg:${row.account}:${row.id}`,
    time: row.time,
    text: searchText('tg', row),
    row,
  }));

export const instagramRows = (threads: readonly IgDirectThread[]): readonly SourceRow[] =>
  rowsOf(threads, (row) => ({
    source: 'ig',
    account: row.account,
    key: `ig:${row.account}:${row.id}`,
    time: Math.floor(row.lastAt / 1000),
    text: searchText('ig', row),
    row,
  }));

/** Whether the chat passes the quick filter. Channels are neither personal nor groups. */
export function inFolder(row: SourceRow, filter: QuickFilter): boolean {
  if (filter === 'all') return true;
  if (filter === 'unread') return row.row.unread > 0 || (row.source === 'tg' && row.row.markedUnread);
  const personal = filter === 'personal';
  if (row.source === 'tsn') return row.row.type === (personal ? 'direct' : 'group');
  if (row.source === 'ig') return row.row.group !== personal;
  const kinds = personal ? ['private', 'secret', 'bot', 'saved'] : ['group', 'supergroup'];
  return kinds.includes(row.row.kind);
}

export interface SectionSources {
  ours: readonly ConversationRow[];
  telegram: readonly TgChatRow[];
  accounts: readonly TgAccountInfo[];
  collapsed: Readonly<Partial<Record<SourceKey, boolean>>>;
  unread: { ours: number; telegram: UnreadCounts };
  labels: SourceLabels;
  instagram?: { rows: readonly IgDirectThread[]; accounts: readonly IgAccountInfo[]; unread: UnreadCounts };
}

/** All chats, in one section for each source. */
export function sections({ ours, telegram, accounts, collapsed, unread, labels, instagram }: SectionSources): readonly ListSection[] {
  const section = (source: SourceKey, title: string, unreadCount: number | undefined, rows: readonly SourceRow[]): ListSection => ({
    source,
    title,
    unread: count(unreadCount),
    collapsed: collapsed[source] === true,
    rows,
  });
  const tg = accounts.flatMap((account) => {
    const rows = telegram.filter((row) => row.account === account.key);
    if (rows.length === 0 && !account.ready) return [];
    return section(`tg:${account.key}`, labels.tgSection(accountLabel(account)), unread.telegram[account.key], telegramRows(rows));
  });
  const ig = (instagram?.accounts ?? []).map(({ key, username }) => {
    const threads = instagram!.rows.filter(({ account }) => account === key);
    return section(`ig:${key}`, labels.igSection(`@${username}`), instagram!.unread[key], instagramRows(threads));
  });
  return [section('tsn', labels.ours, unread.ours, oursRows(ours)), ...tg, ...ig];
}

/** A search also looks into collapsed sections, and hides sections without a match. */
export function filterSections(all: readonly ListSection[], query: string, filter: QuickFilter): readonly ListSection[] {
  const searching = query.trim() !== '';
  const kept = all.map((section) => ({
    ...section,
    collapsed: section.collapsed && !searching,
    rows: filter === 'all' ? search(section.rows, query) : search(section.rows, query).filter((row) => inFolder(row, filter)),
  }));
  return searching ? kept.filter(({ rows }) => rows.length > 0) : kept;
}

export const rowEntries = (rows: readonly SourceRow[]): readonly ListEntry[] => rows.map((row) => ({ type: 'row', row }));

export const flatten = (all: readonly ListSection[]): readonly ListEntry[] =>
  all.flatMap((section) => [{ type: 'header', section } as const, ...(section.collapsed ? [] : rowEntries(section.rows))]);

/** The chat that a row opens. */
export function rowTarget(row: SourceRow): ChatTarget {
  if (row.source === 'tsn') return { kind: 'tsn', id: row.row.id };
  if (row.source === 'tg') return { kind: 'tg', account: row.account, chat: row.row.id };
  return { kind: 'ig', account: row.account, thread: row.row.id };
}

import { ALBUM_MAX, validAlbum } from '../messages/payload';
import type { MessageRow } from '../messages/records';

export type AlbumEntry<T> = { item: T } | { album: readonly T[] };
export type TimelineEntry = AlbumEntry<MessageRow> | { calls: readonly MessageRow[] };

type Sender = number | string | null;

interface AlbumRules<T> {
  album(item: T): { id: string; i?: number } | undefined;
  sender(item: T): Sender;
  /** Something that an album may go around, such as a deleted picture. */
  gap(item: T): boolean;
}

/** Joins the items of each album into one entry, where the first of them stands. */
export function groupAlbums<T>(items: readonly T[], { album, sender, gap }: AlbumRules<T>): AlbumEntry<T>[] {
  const entries: AlbumEntry<T>[] = [];
  const albums: T[][] = [];
  /** For each item, the next one that is no gap. */
  const followers: (T | undefined)[] = [];
  for (let at = items.length - 1, next: T | undefined; at >= 0; at--) {
    followers[at] = next;
    if (!gap(items[at]!)) next = items[at];
  }
  let open: { id: string; sender: Sender; items: T[] } | null = null;
  const isOfOpen = (item: T | undefined) => item !== undefined && open?.id === album(item)?.id && open?.sender === sender(item);

  for (const [at, item] of items.entries()) {
    const id = album(item)?.id;
    if (id !== undefined) {
      if (!open || !isOfOpen(item) || open.items.length >= ALBUM_MAX) {
        open = { id, sender: sender(item), items: [] };
        albums.push(open.items);
        entries.push({ album: open.items });
      }
      open.items.push(item);
    } else if (!open || !gap(item) || sender(item) !== open.sender || !isOfOpen(followers[at])) {
      open = null;
      entries.push({ item });
    }
  }
  for (const joined of albums) joined.sort((a, b) => (album(a)?.i ?? 0) - (album(b)?.i ?? 0));
  return entries;
}

/** The messages with each album as one entry. */
export const timeline = (rows: readonly MessageRow[]): TimelineEntry[] =>
  groupAlbums(rows, {
    album: ({ deleted, payload }) => (!deleted && payload && 'album' in payload ? validAlbum(payload.album) : undefined),
    sender: (row) => row.sender_id,
    gap: (row) => row.deleted,
  });

/** The local calendar date, such as "2025-3-7". */
export function dayKey(seconds: number): string {
  const date = new Date(seconds * 1000);
  return `${date.getFullYear()}-${date.getMonth() + 1}-${date.getDate()}`;
}

const isCall = (entry: TimelineEntry): entry is { item: MessageRow } =>
  'item' in entry && entry.item.kind === 'call' && !entry.item.deleted;

/** The entries with calls in a row, of one day, as one. */
export function groupCalls(entries: readonly TimelineEntry[]): TimelineEntry[] {
  const grouped: TimelineEntry[] = [];
  /** The run that the next call may join. */
  let run: MessageRow[] = [];
  let runDay = '';
  for (const entry of entries) {
    if (!isCall(entry)) {
      runDay = '';
      grouped.push(entry);
      continue;
    }
    const day = dayKey(entry.item.created_at);
    if (day !== runDay) {
      [run, runDay] = [[], day];
      grouped.push({ calls: run });
    }
    run.push(entry.item);
  }
  return grouped;
}

export function entryItems(entry: TimelineEntry): readonly MessageRow[] {
  if ('album' in entry) return entry.album;
  return 'calls' in entry ? entry.calls : [entry.item];
}

const firstOf = (entry: TimelineEntry) => entryItems(entry)[0]!;

export function entryId(entry: TimelineEntry): string {
  const { id } = firstOf(entry);
  if ('album' in entry) return `album:${id}`;
  return 'calls' in entry ? `calls:${id}` : id;
}

export const entryMessageIds = (entry: TimelineEntry): string[] => entryItems(entry).map(({ id }) => id);
export const entryHas = (entry: TimelineEntry, id: string): boolean => entryItems(entry).some((row) => row.id === id);

/** What decides whether two neighbouring entries share a group of bubbles. */
export interface Grouping {
  sender: Sender;
  at: number;
  /** A chip between the bubbles. */
  service: boolean;
}

export function entryGroupable(entry: TimelineEntry): Grouping {
  const { sender_id: sender, created_at: at, kind } = firstOf(entry);
  return { sender, at, service: kind === 'call' || kind === 'system' };
}

/** Longest pause inside a group of bubbles, in seconds. */
export const GROUP_GAP_S = 300;

const near = (a: Grouping, b: Grouping) =>
  !a.service && !b.service && a.sender !== null && a.sender === b.sender && Math.abs(a.at - b.at) <= GROUP_GAP_S;

export const sameGroup = (a: Grouping, b: Grouping): boolean => near(a, b) && dayKey(a.at) === dayKey(b.at);

/** Whether a bubble opens and closes its group. */
export interface BubblePosition {
  first: boolean;
  last: boolean;
}

/** A bubble outside any group. */
export const ALONE: BubblePosition = { first: true, last: true };

export interface DayRow {
  kind: 'day';
  key: string;
  at: number;
}

export type FeedRow<T = TimelineEntry> = DayRow | { kind: 'item'; key: string; item: T; position: BubblePosition };

/** What the list shows, oldest first: the entries, each with its place in its group, and a chip before each new day. */
export function feedRows<T>(entries: readonly T[], groupingOf: (entry: T) => Grouping, keyOf: (entry: T) => string): FeedRow<T>[] {
  const rows: FeedRow<T>[] = [];
  const groupings = entries.map(groupingOf);
  const days = groupings.map(({ at }) => dayKey(at));
  /** Whether an entry belongs to the group of the one before it. */
  const joins = groupings.map((grouping, at) => at > 0 && days[at] === days[at - 1] && near(groupings[at - 1]!, grouping));
  for (const [at, item] of entries.entries()) {
    if (days[at] !== days[at - 1]) rows.push({ kind: 'day', key: `day:${days[at]}`, at: groupings[at]!.at });
    rows.push({ kind: 'item', key: keyOf(item), item, position: { first: !joins[at], last: !joins[at + 1] } });
  }
  return rows;
}

/** The time of the topmost entry on screen. Indexes count from the newest, so the topmost is the highest. */
export function topDay<T>(
  viewable: readonly { index: number | null; item: FeedRow<T> }[],
  groupingOf: (entry: T) => Pick<Grouping, 'at'>,
): number | null {
  const known = viewable.filter(({ index }) => index !== null);
  const top = known.reduce<(typeof known)[number] | null>((high, row) => (high && high.index! >= row.index! ? high : row), null);
  return top?.item.kind === 'item' ? groupingOf(top.item.item).at : null;
}

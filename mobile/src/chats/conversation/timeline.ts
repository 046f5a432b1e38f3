import { ALBUM_MAX, validAlbum } from '../messages/payload';
import type { MessageRow } from '../messages/records';
import { dayKey, type FeedRow, type Grouping, type Sender } from '../../ui/feed-rows';

export type AlbumEntry<T> = { item: T } | { album: readonly T[] };
export type TimelineEntry = AlbumEntry<MessageRow> | { calls: readonly MessageRow[] };
export type TimelineRow = FeedRow<TimelineEntry>;

interface AlbumRules<T> {
  album(item: T): { id: string; i?: number } | undefined;
  sender(item: T): Sender;
  /** Whether an album may continue after this item, such as a deleted picture. */
  gap(item: T): boolean;
}

/** Joins the items of each album into one entry, at the position of its first item. */
export function groupAlbums<T>(items: readonly T[], { album, sender, gap }: AlbumRules<T>): AlbumEntry<T>[] {
  const entries: AlbumEntry<T>[] = [];
  const albums: T[][] = [];
  /** For each item, the next item that is no gap. */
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

/** Returns the messages as entries, with each album as a single entry. */
export const timeline = (rows: readonly MessageRow[]): TimelineEntry[] =>
  groupAlbums(rows, {
    album: ({ deleted, payload }) =>
      !deleted && (payload?.t === 'image' || payload?.t === 'file') ? validAlbum(payload.album) : undefined,
    sender: (row) => row.sender_id,
    gap: (row) => row.deleted,
  });

const isCall = (entry: TimelineEntry): entry is { item: MessageRow } =>
  'item' in entry && entry.item.kind === 'call' && !entry.item.deleted;

/** Joins consecutive calls of the same day into one entry. */
export function groupCalls(entries: readonly TimelineEntry[]): TimelineEntry[] {
  const grouped: TimelineEntry[] = [];
  /** The current entry. It takes all consecutive calls of the day `runDay`. */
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

export function entryGroupable(entry: TimelineEntry): Grouping {
  const { sender_id: sender, created_at: at, kind } = firstOf(entry);
  return { sender, at, service: kind === 'call' || kind === 'system' };
}

/** The sender of a message; null if there is none to name. */
export type Sender = number | string | null;

/** Decides whether two neighbouring entries share a group of bubbles. */
export interface Grouping {
  sender: Sender;
  at: number;
  /** Whether it is a system message, shown between the bubbles. */
  service: boolean;
}

/** The local calendar date, such as "2025-3-7". */
export function dayKey(seconds: number): string {
  const date = new Date(seconds * 1000);
  return `${date.getFullYear()}-${date.getMonth() + 1}-${date.getDate()}`;
}

/** Longest pause inside a group of bubbles, in seconds. */
export const GROUP_GAP_S = 300;

const near = (a: Grouping, b: Grouping) =>
  !a.service && !b.service && a.sender !== null && a.sender === b.sender && Math.abs(a.at - b.at) <= GROUP_GAP_S;

export const sameGroup = (a: Grouping, b: Grouping): boolean => near(a, b) && dayKey(a.at) === dayKey(b.at);

/** Whether a bubble is the first and the last of its group. */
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

export type FeedRow<T> = DayRow | { kind: 'item'; key: string; item: T; position: BubblePosition };

/** The rows of the feed, oldest first: the entries, each with its position in its group, and a date before each new day. */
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

/** The time of the topmost entry on screen. Indexes count from the newest entry, so the topmost has the highest one. */
export function topDay<T>(
  viewable: readonly { index: number | null; item: FeedRow<T> }[],
  groupingOf: (entry: T) => Pick<Grouping, 'at'>,
): number | null {
  const known = viewable.filter(({ index }) => index !== null);
  const top = known.reduce<(typeof known)[number] | null>((high, row) => (high && high.index! >= row.index! ? high : row), null);
  return top?.item.kind === 'item' ? groupingOf(top.item.item).at : null;
}

import { feedRows } from '../../../ui/feed-rows';
import type { MessageRow } from '../../messages/records';
import { visible, type MessageFeed } from '../../conversation/feed';
import {
  entryGroupable,
  entryId,
  entryItems,
  groupCalls,
  timeline,
  type TimelineEntry,
  type TimelineRow,
} from '../../conversation/timeline';

function sameRow(one: TimelineRow, other: TimelineRow): boolean {
  if (one.kind === 'day') return other.kind === 'day' && one.at === other.at;
  if (other.kind === 'day') return false;
  const [items, others] = [entryItems(one.item), entryItems(other.item)];
  const samePosition = one.position.first === other.position.first && one.position.last === other.position.last;
  return samePosition && items.length === others.length && items.every((item, at) => item === others[at]);
}

/**
 * Returns the rows of a feed, oldest first. Unchanged rows stay the same objects, so that only the others render again. `keyOf` returns the
 * key that a message had in the outbox, so that its bubble stays the same.
 */
export function rowsOf(
  feed: MessageFeed,
  before: readonly TimelineRow[],
  keyOf: (row: MessageRow) => string | undefined = () => undefined,
): readonly TimelineRow[] {
  const known = new Map(before.map((row) => [row.key, row]));
  const keyOfEntry = (entry: TimelineEntry) => ('item' in entry && keyOf(entry.item)) || entryId(entry);
  return feedRows(groupCalls(timeline(visible(feed))), entryGroupable, keyOfEntry).map((row) => {
    const old = known.get(row.key);
    return old && sameRow(old, row) ? old : row;
  });
}

import { entryMessages, firstMessage, groupTgAlbums, isServiceContent, type td, type TgEntry } from '../../tg-core';
import { feedRows, type FeedRow, type Grouping } from '../../ui/feed-rows';

export type TgFeedRow = FeedRow<TgEntry>;

export const senderKey = (sender: td.MessageSender): string =>
  sender['@type'] === 'messageSenderUser' ? `u${sender.user_id}` : `c${sender.chat_id}`;

export function tgGroupable(entry: TgEntry): Grouping {
  const { sender_id, date, content } = firstMessage(entry);
  return { sender: senderKey(sender_id), at: date, service: isServiceContent(content['@type']) };
}

/** The key of an entry's row. A sent message gets a new id: `keyOf` then returns its first id, so that the row stays the same. */
export const tgEntryKey = (entry: TgEntry, keyOf = (id: number): number => id): string => String(keyOf(firstMessage(entry).id));

function sameRow(one: TgFeedRow, other: TgFeedRow): boolean {
  if (one.kind === 'day') return other.kind === 'day' && one.at === other.at;
  if (other.kind === 'day') return false;
  if (one.position.first !== other.position.first || one.position.last !== other.position.last) return false;
  if (one.item === other.item) return true;
  const [messages, others] = [entryMessages(one.item), entryMessages(other.item)];
  return messages.length === others.length && messages.every((message, at) => message === others[at]);
}

/** Returns the rows of a chat, oldest first. Unchanged rows stay the same objects, so that only the others are rendered again. */
export function tgRows(
  messages: readonly td.message[],
  before: readonly TgFeedRow[] = [],
  keyOf?: (id: number) => number,
): readonly TgFeedRow[] {
  const known = new Map(before.map((row) => [row.key, row]));
  return feedRows(groupTgAlbums(messages), tgGroupable, (entry) => tgEntryKey(entry, keyOf)).map((row) => {
    const old = known.get(row.key);
    return old && sameRow(old, row) ? old : row;
  });
}

/** Returns the user's newest text message. Null while it is being sent, since the user doesn't mean the one before it. */
export function lastOwnText(messages: readonly td.message[]): td.message | null {
  const last = messages.findLast(({ is_outgoing, content }) => is_outgoing && content['@type'] === 'messageText');
  return last && !last.sending_state ? last : null;
}

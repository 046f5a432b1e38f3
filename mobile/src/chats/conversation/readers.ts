import type { MessageFeed } from './feed';
import type { Member, MessageRow } from '../messages/records';

/** The members who have read a message, in the chat's order. */
export const readersOf = (
  { id, created_at }: Pick<MessageRow, 'id' | 'created_at'>,
  readBy: MessageFeed['readBy'],
  members: readonly Member[],
  me: number,
): Member[] =>
  members.filter((member) => {
    // A member who joined later may have read newer messages, but never saw this one.
    if (member.id === me || (member.joined_at ?? 0) > created_at) return false;
    return (readBy[member.id] ?? '') >= id;
  });

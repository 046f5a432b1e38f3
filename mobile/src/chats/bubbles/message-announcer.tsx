import { Announcer, type Announcement } from '../../ui/announcer';
import type { MessageFeed } from '../conversation/feed';
import type { BubbleContext } from '../messages/message-actions';
import { messageText } from './message-text';
import { nameOf } from './reply-line';

/** Announces new messages of other members to screen readers while the feed is open. */
export const MessageAnnouncer = ({ feed, context }: { feed: MessageFeed; context: BubbleContext | null }) => (
  <Announcer latest={latestOf(feed, context)} />
);

/**
 * Returns the newest message of another member, or null until the feed is loaded. The user's own messages are ignored: a pending one would
 * stay the newest.
 */
export function latestOf({ messages, more }: MessageFeed, context: BubbleContext | null): Announcement | null {
  const isLoaded = !more || (messages[0] !== undefined && !messages[0].onItsWay);
  if (!context || !isLoaded) return null;
  const message = messages.findLast(({ sender_id }) => sender_id !== context.me);
  if (!message) return { key: '', text: '' };
  const { id, sender_id: sender, deleted } = message;
  const text = messageText(message);
  return { key: id, text: deleted ? '' : sender === null ? text : `${nameOf(context, sender)}: ${text}` };
}

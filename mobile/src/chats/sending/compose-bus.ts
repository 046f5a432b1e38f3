import { listen, type Listeners, tell } from '../../core/listeners';
import type { Conversation } from '../conversation/conversation';

/** A request to the composer to reply to a message. */
export interface ReplyRequest {
  conversation: Conversation;
  messageId: string;
  quote: string | null;
}

const replies: Listeners<ReplyRequest> = new Set();

/** Passes reply requests from other screens to the composer of the chat. */
export const composeBus = {
  reply: (event: ReplyRequest): void => tell(replies, event),
  onReply: (listener: (event: ReplyRequest) => void): (() => void) => listen(replies, listener),
};

/** Calls the handler only for events of this conversation. */
export const forFeed =
  <Event extends { conversation: Conversation }>(conversation: Conversation, handler: (event: Event) => void) =>
  (event: Event): void => {
    if (event.conversation === conversation) handler(event);
  };

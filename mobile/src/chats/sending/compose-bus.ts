import { listen, type Listeners, tell } from '../../core/listeners';
import type { Conversation } from '../conversation/conversation';

/** A screen asks the composer to answer a message. */
export interface ReplyRequest {
  conversation: Conversation;
  messageId: string;
  quote: string | null;
}

const replies: Listeners<ReplyRequest> = new Set();

/** Hands replies back to the composer of the chat that they came from. */
export const composeBus = {
  reply: (event: ReplyRequest): void => tell(replies, event),
  onReply: (listener: (event: ReplyRequest) => void): (() => void) => listen(replies, listener),
};

/** Passes on only what is meant for this very conversation. */
export const forFeed =
  <Event extends { conversation: Conversation }>(conversation: Conversation, handler: (event: Event) => void) =>
  (event: Event): void => {
    if (event.conversation === conversation) handler(event);
  };

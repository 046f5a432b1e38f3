import type { Conversation } from '../conversation/conversation';

/** A screen asks the composer to answer a message. */
export interface ReplyRequest {
  conversation: Conversation;
  messageId: string;
  quote: string | null;
}

type Listener<Event> = (event: Event) => void;

const replies = new Set<Listener<ReplyRequest>>();

/** Hands replies back to the composer of the chat that they came from. */
export const composeBus = {
  reply(event: ReplyRequest): void {
    for (const listener of replies) listener(event);
  },
  onReply(listener: Listener<ReplyRequest>): () => void {
    replies.add(listener);
    return () => void replies.delete(listener);
  },
};

/** Passes on only what is meant for this very conversation. */
export const forFeed =
  <Event extends { conversation: Conversation }>(conversation: Conversation, handler: Listener<Event>): Listener<Event> =>
  (event) => {
    if (event.conversation === conversation) handler(event);
  };

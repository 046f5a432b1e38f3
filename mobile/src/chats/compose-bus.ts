import type { Conversation } from './conversation';

/** A screen asks the composer to answer a message. */
export interface ReplyRequest {
  conversation: Conversation;
  messageId: string;
  quote: string | null;
}

/** A text that could not be sent comes back. */
export interface DraftRequest {
  conversation: Conversation;
  text: string;
}

function channel<Event>() {
  const listeners = new Set<(event: Event) => void>();
  return {
    send: (event: Event): void => {
      for (const listener of listeners) listener(event);
    },
    listen: (listener: (event: Event) => void): (() => void) => {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}

const replies = channel<ReplyRequest>();
const drafts = channel<DraftRequest>();

/** Hands replies and texts back to the composer of the chat that they came from. */
export const composeBus = { reply: replies.send, onReply: replies.listen, draft: drafts.send, onDraft: drafts.listen };

/** Passes on only what is meant for this very conversation. */
export const forFeed =
  <Event extends { conversation: Conversation }>(conversation: Conversation, handler: (event: Event) => void) =>
  (event: Event): void => {
    if (event.conversation === conversation) handler(event);
  };

/** Texts that found their composer filled, or gone, by the place they were written for. */
const waiting = new Map<string, string[]>();

type Written = Pick<Conversation, 'id' | 'topic'> & { rootId?: string };

const placeOf = ({ id, topic, rootId }: Written) => [id, topic ?? '', rootId ?? ''].join(':');

/** Kept until sign-out: nothing that was written is lost because it could not be sent. */
export const waitingTexts = {
  put(conversation: Written, text: string): void {
    const place = placeOf(conversation);
    waiting.set(place, [...(waiting.get(place) ?? []), text]);
  },

  /** For an empty composer: the oldest text that waits for it, or null. */
  take(conversation: Written): string | null {
    return waiting.get(placeOf(conversation))?.shift() ?? null;
  },

  clear: (): void => waiting.clear(),
};

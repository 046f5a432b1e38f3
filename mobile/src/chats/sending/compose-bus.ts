import type { Conversation } from '../conversation/conversation';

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

/** Answers false for what it has no room for. */
type Listener<Event> = (event: Event) => unknown;

function channel<Event>() {
  const listeners = new Set<Listener<Event>>();
  return {
    /** Whether anybody took it. */
    send: (event: Event): boolean => [...listeners].map((listener) => listener(event) !== false).includes(true),
    listen: (listener: Listener<Event>): (() => void) => {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}

type Written = Pick<Conversation, 'id' | 'me' | 'topic'> & { rootId?: string };

/** With its author: a send that the end of the session makes fail comes back after the sign-out, and the next user isn't to see it. */
const placeOf = ({ id, me, topic, rootId }: Written) => [me, id, topic ?? '', rootId ?? ''].join(':');

const waiting = new Map<string, string[]>();
const arrivals = channel<void>();

/** Texts that found their composer filled, or gone. Kept until sign-out: nothing written is lost because it could not be sent. */
export const waitingTexts = {
  put(conversation: Written, text: string): void {
    const place = placeOf(conversation);
    waiting.set(place, [...(waiting.get(place) ?? []), text]);
    arrivals.send();
  },

  /** A send may fail when its chat was left and is open again. */
  onPut: arrivals.listen,

  /** For an empty composer: the oldest text that waits for it, or null. */
  take: (conversation: Written): string | null => waiting.get(placeOf(conversation))?.shift() ?? null,

  clear: (): void => waiting.clear(),
};

const replies = channel<ReplyRequest>();
const drafts = channel<DraftRequest>();

/** Hands replies and texts back to the composer of the chat that they came from. */
export const composeBus = {
  reply: (event: ReplyRequest): void => void replies.send(event),
  onReply: replies.listen,
  /** A text that no composer takes waits for one. */
  draft(event: DraftRequest): void {
    if (!drafts.send(event)) waitingTexts.put(event.conversation, event.text);
  },
  onDraft: drafts.listen,
};

/** Passes on only what is meant for this very conversation. */
export const forFeed =
  <Event extends { conversation: Conversation }>(conversation: Conversation, handler: Listener<Event>): Listener<Event> =>
  (event) =>
    event.conversation === conversation && handler(event);

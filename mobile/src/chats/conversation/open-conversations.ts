import { createStore, type Store } from '../../core/store';
import type { Conversation } from './conversation';
import { ThreadConversation } from './thread-conversation';

/** The conversations that screens hold open, the newest last. */
export const openConversations: Store<readonly Conversation[]> = createStore<readonly Conversation[]>([]);

/** Lets other screens find the conversation; the result takes it out again. */
export function registerConversation(conversation: Conversation): () => void {
  openConversations.set((open) => [...open, conversation]);
  let registered = true;
  return () => {
    if (registered) openConversations.set((open) => open.toSpliced(open.lastIndexOf(conversation), 1));
    registered = false;
  };
}

const newest = (id: string, fits: (conversation: Conversation) => boolean): Conversation | null =>
  openConversations.get().findLast((conversation) => conversation.id === id && fits(conversation)) ?? null;

/** The newest with this id, be it a chat or a thread of it. */
export const openConversation = (id: string): Conversation | null => newest(id, () => true);

/** The one whose feed holds the message: for a screen about that message. */
export const conversationHolding = (id: string, messageId: string): Conversation | null =>
  newest(id, ({ feed }) => feed.get().messages.some((row) => row.id === messageId));

/** The thread with this root, or without one the chat itself: for a screen that writes where it was opened from. */
export const conversationAt = (id: string, rootId?: string | null): Conversation | null =>
  newest(id, (conversation) => (conversation instanceof ThreadConversation ? conversation.rootId : null) === (rootId ?? null));

import { createStore, type Store } from '../../core/store';
import type { Conversation } from './conversation';
import { ThreadConversation } from './thread-conversation';

/** The conversations that are open on a screen, the newest last. */
export const openConversations: Store<readonly Conversation[]> = createStore<readonly Conversation[]>([]);

/** Lets other screens find the conversation. Returns a function that removes it again. */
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

/** Returns the conversation with this id that was opened last: the chat or one of its threads. */
export const openConversation = (id: string): Conversation | null => newest(id, () => true);

/** Returns the conversation whose feed contains the message, for a screen about that message. */
export const conversationHolding = (id: string, messageId: string): Conversation | null =>
  newest(id, ({ feed }) => feed.get().messages.some((row) => row.id === messageId));

/** Returns the thread with this root, or the chat itself if no root is given. Screens use it to write to where they were opened from. */
export const conversationAt = (id: string, rootId?: string | null): Conversation | null =>
  newest(id, (conversation) => (conversation instanceof ThreadConversation ? conversation.rootId : null) === (rootId ?? null));

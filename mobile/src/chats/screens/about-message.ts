import { conversationHolding } from '../conversation/open-conversations';

/** The route of a screen about one message of an open chat. */
export interface MessageRoute {
  id: string;
  messageId: string;
}

/** The message and its conversation as they are now; null once the chat is closed. */
export function messageOf({ id, messageId }: MessageRoute) {
  const conversation = conversationHolding(id, messageId);
  const message = conversation?.feed.get().messages.find((row) => row.id === messageId);
  return conversation && message ? { conversation, message } : null;
}

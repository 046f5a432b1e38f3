import { conversationHolding } from '../conversation/open-conversations';

/** The route parameters of a screen about one message of an open chat. */
export interface MessageRoute {
  id: string;
  messageId: string;
}

/** Finds the message and its conversation as they are now. Null if the chat is closed or the message isn't loaded. */
export function messageOf({ id, messageId }: MessageRoute) {
  const conversation = conversationHolding(id, messageId);
  const message = conversation?.feed.get().messages.find((row) => row.id === messageId);
  return conversation && message ? { conversation, message } : null;
}

import type { BubbleContext } from '../../message-actions';

interface ChatBarsProps {
  context: BubbleContext;
  /** The chat was opened for its running group call. */
  offerCall: boolean;
  onJump: (messageId: string) => void;
}

/** The pinned message and the running group call, under the chat's header. */
export const ChatBars = (_: ChatBarsProps) => null;

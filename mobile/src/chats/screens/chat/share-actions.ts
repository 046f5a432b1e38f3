import type { BubbleContext, MessageAction } from '../../message-actions';
import type { MessageRow } from '../../records';

/** The ways of a message to Telegram and Instagram. */
export const shareActions = (_context: BubbleContext, _message: MessageRow): MessageAction[] => [];

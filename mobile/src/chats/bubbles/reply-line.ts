import { t } from '../../i18n';
import type { BubbleContext } from '../message-actions';
import type { MessageRow } from '../records';
import { messageText } from './message-text';

export const nameOf = ({ detail }: Pick<BubbleContext, 'detail'>, sender: number | null): string =>
  detail.members.find(({ id }) => id === sender)?.name ?? '?';

/** What a message answers, in short. `replied` is that message, when it is loaded. */
export function replyLine(context: BubbleContext, message: MessageRow, replied: MessageRow | null | undefined) {
  if (message.reply_to === null || message.deleted) return null;
  const quote = message.payload?.t === 'text' ? message.payload.quote : undefined;
  if (!replied) return { author: '', text: quote ?? t('preview_message') };
  const author = replied.sender_id === context.me ? t('preview_you') : nameOf(context, replied.sender_id);
  return { author, text: quote ?? messageText(replied) };
}

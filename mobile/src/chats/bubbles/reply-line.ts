import { t } from '../../i18n';
import type { BubbleContext } from '../messages/message-actions';
import type { MessageRow } from '../messages/records';
import { messageText } from './message-text';

/** More text than the two visible lines can hold. The browser also lays out the hidden rest, which is slow for very long messages. */
const MAX_SHOWN = 1000;

export const nameOf = ({ detail }: Pick<BubbleContext, 'detail'>, sender: number | null): string =>
  detail.members.find(({ id }) => id === sender)?.name ?? '?';

/** Returns the author and the text that a reply shows of the original message. `replied` is that message, if it is loaded. */
export function replyLine(context: BubbleContext, message: MessageRow, replied: MessageRow | null | undefined) {
  if (message.reply_to === null || message.deleted) return null;
  const quote = message.payload?.t === 'text' ? message.payload.quote?.slice(0, MAX_SHOWN) : undefined;
  if (!replied) return { author: '', text: quote ?? t('preview_message') };
  const author = replied.sender_id === context.me ? t('preview_you') : nameOf(context, replied.sender_id);
  return { author, text: quote ?? messageText(replied).slice(0, MAX_SHOWN) };
}

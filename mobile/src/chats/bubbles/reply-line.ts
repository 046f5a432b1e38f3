import { t } from '../../i18n';
import type { BubbleContext } from '../messages/message-actions';
import type { MessageRow } from '../messages/records';
import { messageText } from './message-text';

/** More than the line's two rows hold. The browser lays out what it cuts off too, anew for each answer to a very long text. */
const MAX_SHOWN = 1000;

export const nameOf = ({ detail }: Pick<BubbleContext, 'detail'>, sender: number | null): string =>
  detail.members.find(({ id }) => id === sender)?.name ?? '?';

/** What a message answers, in short. `replied` is that message, when it is loaded. */
export function replyLine(context: BubbleContext, message: MessageRow, replied: MessageRow | null | undefined) {
  if (message.reply_to === null || message.deleted) return null;
  const quote = message.payload?.t === 'text' ? message.payload.quote?.slice(0, MAX_SHOWN) : undefined;
  if (!replied) return { author: '', text: quote ?? t('preview_message') };
  const author = replied.sender_id === context.me ? t('preview_you') : nameOf(context, replied.sender_id);
  return { author, text: quote ?? messageText(replied).slice(0, MAX_SHOWN) };
}

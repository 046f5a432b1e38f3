import { t } from '../../i18n';
import { chatTitle, messagePreview, previewText, userName, type td, type TgAccount } from '../../tg-core';
import { plainText } from '../../tg-core/content';
import { segments } from '../../tg-core/segments';
import { useStore } from '../../ui/use-store';

type Stores = Pick<TgAccount, 'core' | 'chats'>;

export const senderName = ({ core, chats }: Stores, sender: td.MessageSender): string =>
  sender['@type'] === 'messageSenderUser' ? userName(core.users.get(sender.user_id)) : chatTitle(chats.chats.get(sender.chat_id));

/** Draws the view again when the person or chat gets another name. */
export const useSenderName = (account: Stores, sender: td.MessageSender): string =>
  useStore(sender['@type'] === 'messageSenderUser' ? account.core.revision : account.chats.revision, () => senderName(account, sender));

/** Whose words a forwarded message holds; null for one that wasn't forwarded. */
export function forwardedFrom(account: Stores, { forward_info: info }: td.message): string | null {
  const origin = info?.origin;
  switch (origin?.['@type']) {
    case 'messageOriginUser':
      return userName(account.core.users.get(origin.sender_user_id));
    case 'messageOriginHiddenUser':
      return origin.sender_name;
    case 'messageOriginChat':
      return chatTitle(account.chats.chats.get(origin.sender_chat_id));
    case 'messageOriginChannel':
      return chatTitle(account.chats.chats.get(origin.chat_id));
    default:
      return null;
  }
}

/** Whoever wants to hear more reads on inside the message. */
const MAX_SPOKEN = 1000;

/** What the window hides until it is pressed isn't read out either. */
function withoutSpoilers(text: td.formattedText): string {
  const runs = segments(text);
  const isHidden = (at: number) => runs[at]?.styles.includes('spoiler') ?? false;
  const shown = runs.map((run, at) => (!isHidden(at) ? run.text : isHidden(at - 1) ? '' : '•••')).join('');
  return plainText({ text: shown }, MAX_SPOKEN);
}

/** A message in one line, without its sender. */
export function lineOf(account: Stores, message: td.message): string {
  const preview = messagePreview(message, { group: false, senderName: (sender) => senderName(account, sender), words: withoutSpoilers });
  return previewText({ ...preview, outgoing: false });
}

export interface Replied {
  author?: string;
  text: string;
}

/** What a message answers, where that is known. `loaded` is the answered message while the chat shows it. */
export function replyOf(account: Stores, { reply_to: to }: td.message, loaded: td.message | undefined): Replied | null {
  if (to?.['@type'] !== 'messageReplyToMessage') return null;
  const author = loaded && (loaded.is_outgoing ? t('preview_you') : senderName(account, loaded.sender_id));
  const text = to.quote ? withoutSpoilers(to.quote.text) : loaded && lineOf(account, loaded);
  return text === undefined ? null : { text, ...(author && { author }) };
}

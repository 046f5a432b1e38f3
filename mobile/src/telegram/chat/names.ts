import { t } from '../../i18n';
import { chatTitle, messagePreview, previewText, userName, type td, type TgAccount } from '../../tg-core';
import { plainText } from '../../tg-core/content';
import { segments } from '../../tg-core/segments';
import { useStore } from '../../ui/use-store';

type Stores = Pick<TgAccount, 'core' | 'chats'>;

export const senderName = ({ core, chats }: Stores, sender: td.MessageSender): string =>
  sender['@type'] === 'messageSenderUser' ? userName(core.users.get(sender.user_id)) : chatTitle(chats.chats.get(sender.chat_id));

/** Returns the sender's name. The component is rendered again when the name changes. */
export const useSenderName = (account: Stores, sender: td.MessageSender): string =>
  useStore(sender['@type'] === 'messageSenderUser' ? account.core.revision : account.chats.revision, () => senderName(account, sender));

/** Returns the original author of a forwarded message, or null if it was not forwarded. */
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

/** The most characters of a message that a screen reader reads at once. The rest can be read inside the message. */
const MAX_SPOKEN = 1000;

/** Replaces spoilers with dots, for screen readers and for the text above a reply. */
function withoutSpoilers(text: td.formattedText): string {
  const runs = segments(text);
  const isHidden = (at: number) => runs[at]?.styles.includes('spoiler') ?? false;
  const shown = runs.map((run, at) => (!isHidden(at) ? run.text : isHidden(at - 1) ? '' : '•••')).join('');
  return plainText({ text: shown }, MAX_SPOKEN);
}

/** Returns the preview of a message in one line, without its sender. */
export function previewLine(account: Stores, message: td.message): string {
  const preview = messagePreview(message, { group: false, senderName: (sender) => senderName(account, sender), words: withoutSpoilers });
  return previewText({ ...preview, outgoing: false });
}

export interface Replied {
  author?: string;
  text: string;
}

/**
 * Returns the author and the text that a reply shows of the original message, or null if they are unknown. `loaded` is the original, if the
 * chat has loaded it.
 */
export function replyOf(account: Stores, { reply_to: to }: td.message, loaded: td.message | undefined): Replied | null {
  if (to?.['@type'] !== 'messageReplyToMessage') return null;
  const author = loaded && (loaded.is_outgoing ? t('preview_you') : senderName(account, loaded.sender_id));
  const text = to.quote ? withoutSpoilers(to.quote.text) : loaded && previewLine(account, loaded);
  return text === undefined ? null : { text, ...(author && { author }) };
}

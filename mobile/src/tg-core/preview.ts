import { withoutDirectionMarks } from '../crypto';
import { t } from '../i18n';
import { plainText } from './content';
import type { ContentOf } from './content-kinds';
import { richPreview, type BlockMedia, type Words } from './page-blocks';
import { serviceLine, serviceText, type SenderNames, type TgServiceLine } from './service-line';
import type * as td from './td';

/** Every kind except "text" has a label. Its text key is "tg_preview_" with the kind's name. */
export type PreviewKind =
  | 'text'
  | 'sticker'
  | 'round'
  | 'poll'
  | 'contact'
  | 'call'
  | 'group_call'
  | 'story'
  | 'game'
  | 'invoice'
  | 'expired'
  | 'rich'
  | 'paid'
  | 'live_location'
  | 'checklist'
  | 'giveaway'
  | 'giveaway_results'
  | 'gift_code'
  | 'dice'
  | 'service'
  | 'unsupported'
  | BlockMedia;

/** The one-line preview of a message. */
export interface TgPreview {
  kind: PreviewKind;
  text: string;
  /** The sender's name. Null where it is clear who wrote the message, as in a private chat. */
  sender: string | null;
  outgoing: boolean;
  /** The event that a service message reports. */
  service?: TgServiceLine;
}

export interface PreviewOptions {
  /** Whether several people write in the chat. */
  group: boolean;
  senderName: SenderNames;
  /** Converts a formatted text to one line. The default is `plainText`. */
  words?: Words;
}

const joined = (parts: readonly string[], between: string): string => parts.filter(Boolean).join(between);

function summary(content: td.MessageContent, words: Words): [kind: PreviewKind, text: string] {
  switch (content['@type']) {
    case 'messageText':
      return ['text', words(content.text)];
    case 'messageAnimatedEmoji':
    case 'messageDice':
      return ['text', content.emoji];
    case 'messagePhoto':
      return ['photo', words(content.caption)];
    case 'messageVideo':
      return ['video', words(content.caption)];
    case 'messageAnimation':
      return ['gif', words(content.caption)];
    case 'messageSticker':
      return ['sticker', content.sticker.emoji];
    case 'messageVoiceNote':
      return ['voice', words(content.caption)];
    case 'messageVideoNote':
      return ['round', ''];
    case 'messageAudio': {
      const { performer, title, file_name } = content.audio;
      return ['audio', joined([performer, title], ' – ') || withoutDirectionMarks(file_name)];
    }
    case 'messageDocument':
      return ['file', words(content.caption) || withoutDirectionMarks(content.document.file_name)];
    case 'messagePoll':
      return ['poll', words(content.poll.question)];
    case 'messageLocation':
      return ['location', ''];
    case 'messageVenue':
      return ['location', content.venue.title];
    case 'messageContact':
      return ['contact', joined([content.contact.first_name, content.contact.last_name], ' ')];
    case 'messageCall':
      return ['call', ''];
    case 'messageGroupCall':
      return ['group_call', ''];
    case 'messageStory':
      return ['story', ''];
    case 'messageGame':
      return ['game', content.game.title];
    case 'messageInvoice':
      return ['invoice', content.product_info.title];
    case 'messageExpiredPhoto':
    case 'messageExpiredVideo':
    case 'messageExpiredVideoNote':
    case 'messageExpiredVoiceNote':
      return ['expired', ''];
    case 'messageRichMessage': {
      const { text, media } = richPreview(content.message.blocks, words);
      return [text ? 'text' : (media ?? 'rich'), text];
    }
    case 'messagePaidMedia':
      return ['paid', words(content.caption)];
    case 'messageLiveLocation':
      return ['live_location', ''];
    case 'messageChecklist':
      return ['checklist', words(content.list.title)];
    case 'messageGiveaway':
      return ['giveaway', ''];
    case 'messageGiveawayWinners':
      return ['giveaway_results', ''];
    case 'messagePremiumGiftCode':
      return ['gift_code', ''];
    case 'messageStakeDice':
      return ['dice', ''];
    default:
      content satisfies ContentOf<'service' | 'unsupported'>;
      return ['unsupported', ''];
  }
}

/** Returns the preview of a message for lists, search results and notifications. */
export function messagePreview(message: td.message, options: PreviewOptions): TgPreview;
export function messagePreview(message: td.message | null | undefined, options: PreviewOptions): TgPreview | null;
export function messagePreview(
  message: td.message | null | undefined,
  { group, senderName, words = plainText }: PreviewOptions,
): TgPreview | null {
  if (!message) return null;
  const { content, is_outgoing: outgoing, sender_id } = message;
  const service = serviceLine(message, senderName);
  if (service) return { kind: 'service', text: '', sender: null, outgoing, service };
  const [kind, text] = summary(content, words);
  return { kind, text: text ?? '', sender: group && !outgoing ? senderName(sender_id) : null, outgoing };
}

/** Returns the preview as one line of text. */
export function previewText(preview: TgPreview | null | undefined): string {
  if (!preview) return '';
  const { kind, text, sender, outgoing, service } = preview;
  if (service) return joined([serviceText(service), text], ' · ');
  const line = joined([kind === 'text' ? '' : t(`tg_preview_${kind}`), text], ' · ');
  const who = outgoing ? t('tg_list_you') : sender;
  return who ? `${who}: ${line}` : line;
}

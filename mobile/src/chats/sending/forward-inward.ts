import { bestPhoto, plainText, type TdFile, type TdPhotoSize } from '../../tg-core/content';
import type { FormattedText } from '../../tg-core/segments';
import { type ForwardVerdict, refused } from './forward-drafts';

interface FileFacts {
  name: string;
  mime: string;
  image: boolean;
}

type TelegramFile = FileFacts & { fileId: number; size: number };

/** One thing to post into a team chat. A file is still to be fetched: from Telegram by its id, from Instagram by its address. */
export type ForwardItem =
  | { kind: 'text'; text: string }
  | ({ kind: 'file'; caption: string } & (TelegramFile | (FileFacts & { url: string })));

/** What is read of a TDLib message. */
export interface TelegramMessage {
  can_be_saved?: boolean;
  self_destruct_type?: object | null;
  content: {
    '@type': string;
    text?: FormattedText;
    caption?: FormattedText;
    photo?: { sizes?: readonly TdPhotoSize[] };
    [member: string]: unknown;
  };
}

/** What is read of an Instagram direct message. */
export interface InstagramMessage {
  text: string;
  attachments: readonly { type: string; url: string | null }[];
  unsupported: boolean;
}

const ALLOWED: ForwardVerdict = { allowed: true, warn: false };
const PHOTO_WIDTH = 1280;
const MAX_CAPTION = 4000;
const PHOTO: FileFacts = { name: 'photo.jpg', mime: 'image/jpeg', image: true };
const VIDEO: FileFacts = { name: 'video.mp4', mime: 'video/mp4', image: false };

/** What a file is called and taken for unless it says otherwise. */
const TELEGRAM_FILES = new Map<string, FileFacts>([
  ['messageVideo', VIDEO],
  ['messageDocument', { name: 'file', mime: 'application/octet-stream', image: false }],
  ['messageAudio', { name: 'audio', mime: 'audio/mpeg', image: false }],
  ['messageVoiceNote', { name: 'voice.ogg', mime: 'audio/ogg', image: false }],
]);

const INSTAGRAM_FILES = new Map<string, FileFacts>([
  ['image', PHOTO],
  ['video', VIDEO],
  ['audio', { name: 'voice.m4a', mime: 'audio/mp4', image: false }],
]);

const objectsIn = (record: object) =>
  Object.values(record).filter((member): member is Record<string, unknown> => typeof member === 'object' && member !== null);
const textOr = (value: unknown, fallback: string) => (typeof value === 'string' && value !== '' ? value : fallback);
const idAndSize = ({ id, size, expected_size: expected }: TdFile) => ({ fileId: id, size: size || expected || 0 });
const headed = (label: string, author: string, text = '') => `${label} · ${author}${text && `\n${text}`}`;

function telegramFile({ content }: TelegramMessage): TelegramFile | null {
  if (content['@type'] === 'messagePhoto') {
    const size = bestPhoto(content.photo?.sizes ?? [], PHOTO_WIDTH);
    return size && { ...PHOTO, ...idAndSize(size.photo) };
  }
  const usual = TELEGRAM_FILES.get(content['@type']);
  // Each kind names its holder and the file in it differently.
  const holder = objectsIn(content).find((member) => 'mime_type' in member);
  const file = holder && (objectsIn(holder).find(({ id }) => typeof id === 'number') as TdFile | undefined);
  if (!usual || !file) return null;
  return { name: textOr(holder.file_name, usual.name), mime: textOr(holder.mime_type, usual.mime), image: false, ...idAndSize(file) };
}

export function toTessarine(message: TelegramMessage, maxBytes: number): ForwardVerdict {
  if (message.can_be_saved === false || message.self_destruct_type) return refused('protected');
  if (message.content['@type'] === 'messageText') return ALLOWED;
  const file = telegramFile(message);
  if (!file) return refused('unsupported');
  return file.size > maxBytes ? refused('too_large') : ALLOWED;
}

export function telegramToOurs(message: TelegramMessage, author: string, label = 'Forwarded from Telegram'): ForwardItem[] {
  const { content } = message;
  if (content['@type'] === 'messageText') return [{ kind: 'text', text: headed(label, author, content.text?.text) }];
  const file = telegramFile(message);
  return file ? [{ kind: 'file', ...file, caption: headed(label, author, plainText(content.caption, MAX_CAPTION)) }] : [];
}

const instagramFiles = ({ attachments }: InstagramMessage) =>
  attachments.flatMap(({ type, url }) => {
    const facts = INSTAGRAM_FILES.get(type);
    return facts && url ? { ...facts, url } : [];
  });

export function fromInstagram(message: InstagramMessage): ForwardVerdict {
  const { unsupported, attachments, text } = message;
  const carried = attachments.length > 0 ? instagramFiles(message).length > 0 : text.trim() !== '';
  return carried && !unsupported ? ALLOWED : refused('unsupported');
}

export function instagramToOurs(message: InstagramMessage, author: string, label: string): ForwardItem[] {
  const files = instagramFiles(message);
  if (files.length === 0) return [{ kind: 'text', text: headed(label, author, message.text) }];
  return files.map((file, at) => ({ kind: 'file', ...file, caption: headed(label, author, at === 0 ? message.text : '') }));
}

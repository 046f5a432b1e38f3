import { bestPhoto, plainText } from '../../tg-core/content';
import type * as td from '../../tg-core/td';
import { type ForwardVerdict, refused } from './forward-drafts';

interface FileFacts {
  name: string;
  mime: string;
  image: boolean;
}

/** A file that still has to be downloaded from the other messenger. */
export type ForwardFile<Source> = { kind: 'file'; caption: string } & FileFacts & Source;

/** One message to send to the team chat. */
export type ForwardItem<Source> = { kind: 'text'; text: string } | ForwardFile<Source>;

export interface TelegramSource {
  fileId: number;
  /** 0 if unknown. */
  size: number;
}

export interface InstagramSource {
  url: string;
}

/** The fields that are read of a TDLib message. */
export type TelegramMessage = Pick<td.message, 'content'> & Partial<Pick<td.message, 'can_be_saved' | 'self_destruct_type'>>;

/** The fields that are read of an Instagram direct message. */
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

const INSTAGRAM_FILES = new Map<string, FileFacts>([
  ['image', PHOTO],
  ['video', VIDEO],
  ['audio', { name: 'voice.m4a', mime: 'audio/mp4', image: false }],
]);

const headed = (label: string, author: string, text = '') => `${label} · ${author}${text && `\n${text}`}`;
const sourceOf = ({ id, size, expected_size }: td.file): TelegramSource => ({ fileId: id, size: size || expected_size || 0 });

/** Fills in a default name and MIME type if the file has none. */
const withDefaults = (file: td.file, { file_name, mime_type }: { file_name?: string; mime_type: string }, name: string, mime: string) => ({
  name: file_name || name,
  mime: mime_type || mime,
  image: false,
  ...sourceOf(file),
});

function telegramFile({ content }: TelegramMessage): (FileFacts & TelegramSource) | null {
  switch (content['@type']) {
    case 'messagePhoto': {
      const size = bestPhoto(content.photo.sizes, PHOTO_WIDTH);
      return size && { ...PHOTO, ...sourceOf(size.photo) };
    }
    case 'messageVideo':
      return withDefaults(content.video.video, content.video, VIDEO.name, VIDEO.mime);
    case 'messageDocument':
      return withDefaults(content.document.document, content.document, 'file', 'application/octet-stream');
    case 'messageAudio':
      return withDefaults(content.audio.audio, content.audio, 'audio', 'audio/mpeg');
    case 'messageVoiceNote':
      return withDefaults(content.voice_note.voice, content.voice_note, 'voice.ogg', 'audio/ogg');
    default:
      return null;
  }
}

export function toTessarine(message: TelegramMessage, maxBytes: number): ForwardVerdict {
  if (message.can_be_saved === false || message.self_destruct_type) return refused('protected');
  if (message.content['@type'] === 'messageText') return ALLOWED;
  const file = telegramFile(message);
  if (!file) return refused('unsupported');
  return file.size > maxBytes ? refused('too_large') : ALLOWED;
}

export function telegramToOurs(message: TelegramMessage, author: string, label = 'Forwarded from Telegram'): ForwardItem<TelegramSource>[] {
  const { content } = message;
  if (content['@type'] === 'messageText') return [{ kind: 'text', text: headed(label, author, content.text.text) }];
  const file = telegramFile(message);
  const caption = 'caption' in content ? plainText(content.caption, MAX_CAPTION) : '';
  return file ? [{ kind: 'file', ...file, caption: headed(label, author, caption) }] : [];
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

export function instagramToOurs(message: InstagramMessage, author: string, label: string): ForwardItem<InstagramSource>[] {
  const files = instagramFiles(message);
  if (files.length === 0) return [{ kind: 'text', text: headed(label, author, message.text) }];
  return files.map((file, at) => ({ kind: 'file', ...file, caption: headed(label, author, at === 0 ? message.text : '') }));
}

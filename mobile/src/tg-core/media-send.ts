import type { OutgoingFolder } from '../desktop/bridge';
import { type PickedMedia, pickMedia } from '../desktop/files-picker';
import { replyTarget, type TgSendOptions } from './history';
import type * as td from './td';
import type { TdClient } from './td-client';
import { registerCopies, registerUpload, unregisterUpload, type Uploads } from './uploads';
import { encodeWaveform } from './waveform';

/** The largest file that Telegram takes. */
export const MAX_TG_FILE_BYTES = 2_097_152_000;
const ALBUM_MAX = 10;

/** Lets the user choose files, or only photos and videos. They are copied, as the originals may be deleted before they are sent. */
export const pickUploads = (folder: OutgoingFolder, kind: 'any' | 'media'): Promise<PickedMedia[]> =>
  registerCopies(pickMedia(kind, { folder, largest: MAX_TG_FILE_BYTES }), (files) => files.map(({ path }) => path));

/** Telegram takes neither empty files nor those over its limit. */
export class FileSizeError extends Error {
  override readonly name = 'FileSizeError';

  constructor(
    readonly fileName: string,
    readonly isEmpty: boolean,
  ) {
    super(`${fileName} is ${isEmpty ? 'empty' : "larger than Telegram's 2 GB limit"}`);
  }
}

/** Where something is sent. */
export interface TgSendTarget {
  client: TdClient;
  chatId: number;
  topic?: td.MessageTopic | undefined;
  replyTo?: TgSendOptions['replyTo'];
}

/** Telegram refuses photos beyond these limits, but accepts them as files. */
const isPhoto = ({ kind, size, width = 0, height = 0 }: PickedMedia): boolean =>
  kind === 'photo' && size <= 10_000_000 && width + height <= 10_000 && Math.max(width, height) <= 20 * Math.min(width, height);

const sendKind = (file: PickedMedia): PickedMedia['kind'] => (file.kind === 'photo' && !isPhoto(file) ? 'file' : file.kind);

const local = (path: string): td.inputFileLocal => ({ '@type': 'inputFileLocal', path });

export function mediaContent(file: PickedMedia, caption: td.formattedText | null): td.InputMessageContent {
  const { path, width = 0, height = 0, duration = 0 } = file;
  const words = caption && { caption };
  const look = { show_caption_above_media: false, has_spoiler: false };
  switch (sendKind(file)) {
    case 'photo': {
      const photo: td.inputPhoto = { '@type': 'inputPhoto', photo: local(path), added_sticker_file_ids: [], width, height };
      return { '@type': 'inputMessagePhoto', photo, ...words, ...look };
    }
    case 'video': {
      const video: td.inputVideo = {
        '@type': 'inputVideo',
        video: local(path),
        start_timestamp: 0,
        added_sticker_file_ids: [],
        duration: Math.round(duration),
        width,
        height,
        supports_streaming: true,
      };
      return { '@type': 'inputMessageVideo', video, ...words, ...look };
    }
    default: {
      const document = { '@type': 'inputDocument', document: local(path), disable_content_type_detection: false } as const;
      return { '@type': 'inputMessageDocument', document, ...words };
    }
  }
}

export function voiceContent(path: string, duration: number, levels: readonly number[]): td.inputMessageVoiceNote {
  const voice_note = {
    '@type': 'inputVoiceNote',
    voice_note: local(path),
    duration: Math.round(duration),
    waveform: encodeWaveform(levels),
  } as const;
  return { '@type': 'inputMessageVoiceNote', voice_note };
}

export function roundContent(path: string, duration: number, side: number): td.inputMessageVideoNote {
  const video_note = {
    '@type': 'inputVideoNote',
    video_note: local(path),
    duration: Math.round(duration),
    length: Math.min(side, 640),
  } as const;
  return { '@type': 'inputMessageVideoNote', video_note };
}

/** Groups adjacent photos and videos into albums. Every other file is sent alone. */
export function albums(files: readonly PickedMedia[]): PickedMedia[][] {
  const groups: PickedMedia[][] = [];
  for (const file of files) {
    const last = groups.at(-1);
    if (last && last.length < ALBUM_MAX && sendKind(file) !== 'file' && sendKind(last[0]!) !== 'file') last.push(file);
    else groups.push([file]);
  }
  return groups;
}

const placeOf = ({ chatId, topic, replyTo }: TgSendTarget) => ({
  chat_id: chatId,
  ...(topic && { topic_id: topic }),
  ...(replyTo && { reply_to: replyTarget(replyTo) }),
});

export const sendContent = (target: TgSendTarget, content: td.InputMessageContent): Promise<td.message> =>
  target.client.invoke({ '@type': 'sendMessage', ...placeOf(target), input_message_content: content });

/** Sends a file that the app has made, such as a recording. */
export const sendUpload = (uploads: Uploads, target: TgSendTarget, content: td.InputMessageContent, path: string): Promise<void> =>
  uploads.send([path], async () => [await sendContent(target, content)]);

export interface MediaToSend {
  files: readonly PickedMedia[];
  /** Sent with the first file. */
  caption: td.formattedText | null | Promise<td.formattedText | null>;
  /** Deletes the app's own copy of a file that is not sent. */
  release: (path: string) => void;
  /** Called once the caption has been sent, so that it doesn't return to the input field after a later failure. */
  onCaptionSent?: () => void;
}

/** Sends files in their order, one album after the other. */
export async function sendMedia(
  uploads: Uploads,
  target: TgSendTarget,
  { files, caption, release, onCaptionSent }: MediaToSend,
): Promise<void> {
  const refused = files.find(({ size }) => size === 0 || size > MAX_TG_FILE_BYTES);
  const groups = refused ? [] : albums(files);
  let left = files.map(({ path }) => path);
  // Register all copies now: a lock of the app deletes unregistered ones, and most of them wait for the caption and the files before them.
  left.forEach(registerUpload);
  try {
    const words = await caption;
    if (refused) throw new FileSizeError(refused.name, refused.size === 0);
    for (const [at, group] of groups.entries()) {
      const contents = group.map((file, place) => mediaContent(file, at === 0 && place === 0 ? words : null));
      left = left.slice(group.length);
      await uploads.send(
        group.map(({ path }) => path),
        async () => {
          if (contents.length === 1) return [await sendContent(target, contents[0]!)];
          const album = { '@type': 'sendMessageAlbum', ...placeOf(target), input_message_contents: contents } as const;
          return (await target.client.invoke(album)).messages ?? [];
        },
      );
      if (at === 0) onCaptionSent?.();
    }
  } finally {
    left.forEach(unregisterUpload);
    left.forEach(release);
  }
}

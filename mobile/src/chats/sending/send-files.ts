import { ApiFailure } from '../../core/api-failure';
import { sodiumReady } from '../../crypto';
import { t } from '../../i18n';
import type { AttachmentExtras, OutgoingFile } from './attachments';
import type { Conversation } from '../conversation/conversation';
import { isMediaFile } from '../files/media-items';
import { ALBUM_MAX, type AlbumRef } from '../messages/payload';

export const newAlbumId = (): string =>
  Array.from(crypto.getRandomValues(new Uint8Array(8)), (byte) => byte.toString(16).padStart(2, '0')).join('');

/** The album of each file. Pictures and videos chosen together make albums, unless something else is among them. */
export function planAlbums(types: readonly string[], newId: () => string = newAlbumId): (AlbumRef | undefined)[] {
  if (!types.every(isMediaFile)) return types.map(() => undefined);
  const albums: (AlbumRef | undefined)[] = [];
  while (albums.length < types.length) {
    const n = Math.min(ALBUM_MAX, types.length - albums.length);
    const id = newId();
    for (let i = 0; i < n; i++) albums.push(n > 1 ? { id, i, n } : undefined);
  }
  return albums;
}

export interface PickedBatch {
  conversation: Pick<Conversation, 'sendAttachment' | 'discardPicked'>;
  /** In the order in which they were chosen. */
  files: readonly OutgoingFile[];
  /** The composer's text. */
  caption: string;
  extras: AttachmentExtras;
  /** Shows a text, or with null none. */
  progress: (text: string | null) => void;
}

export interface PickedResult {
  captionSent: boolean;
  /** The first one. */
  failure: unknown;
  sent: number;
}

/** Nothing more can be sent to this place. */
const isOver = (failure: unknown) => failure instanceof ApiFailure && ['topic_closed', 'not_found'].includes(failure.code);

/** Sends chosen files one by one. Never rejects: the result tells what went out. */
export async function sendPicked(batch: PickedBatch, newId: () => string = newAlbumId): Promise<PickedResult> {
  const { conversation, files, caption, extras, progress } = batch;
  await sodiumReady();
  const albums = planAlbums(
    files.map(({ type }) => type),
    newId,
  );
  const captioned = files.length === 1 || albums[0] !== undefined;
  const result: PickedResult = { captionSent: false, failure: null, sent: 0 };
  for (const [at, file] of files.entries()) {
    const { name } = file;
    const text = at === 0 && captioned ? caption : '';
    const album = albums[at];
    progress(t('encrypting_file', { name }));
    try {
      await conversation.sendAttachment(file, { caption: text, ...(album && { album }) }, extras, (fraction) =>
        progress(t('uploading', { name, percent: Math.floor(fraction * 100) })),
      );
      result.sent++;
      if (text.trim() !== '') result.captionSent = true;
    } catch (failure) {
      result.failure ??= failure;
      const over = isOver(failure);
      await Promise.all((over ? files.slice(at) : [file]).map((left) => conversation.discardPicked(left)));
      if (over) break;
    }
  }
  progress(null);
  return result;
}

import { ApiFailure } from '../core/api-failure';
import { sodiumReady } from '../crypto';
import { t } from '../i18n';
import type { AttachmentExtras, OutgoingFile } from './attachments';
import type { Conversation } from './conversation';
import { isMediaFile } from './media-items';
import { ALBUM_MAX, type AlbumRef } from './payload';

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
  /** Files worth another try. They stay readable until they are sent or discarded. */
  unsent: readonly OutgoingFile[];
}

const codeOf = (failure: unknown) => (failure instanceof ApiFailure ? failure.code : '');
/** Nothing more can be sent to this place. */
const isOver = (failure: unknown) => ['topic_closed', 'not_found'].includes(codeOf(failure));

/** Sends chosen files one by one. Never rejects: the result tells what went out. */
export async function sendPicked(batch: PickedBatch, newId: () => string = newAlbumId): Promise<PickedResult> {
  const { conversation, files, caption, extras, progress } = batch;
  await sodiumReady();
  const albums = planAlbums(
    files.map(({ type }) => type),
    newId,
  );
  const captioned = files.length === 1 || albums[0] !== undefined;
  const result = { captionSent: false, failure: null as unknown, sent: 0, unsent: [] as OutgoingFile[] };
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
      if (isOver(failure)) {
        await Promise.all([...result.unsent.splice(0), ...files.slice(at)].map((left) => conversation.discardPicked(left)));
        break;
      }
      // A file doesn't get smaller by trying again.
      if (codeOf(failure) === 'file_too_large') await conversation.discardPicked(file);
      else result.unsent.push(file);
    }
  }
  progress(null);
  return result;
}

type Place = Pick<Conversation, 'id' | 'topic'> & { rootId?: string };

/** Files that couldn't be sent, with the text that was to go with them. */
export interface Unsent {
  files: readonly OutgoingFile[];
  caption: string;
}

const waiting = new Map<string, Unsent>();
const keyOf = ({ id, topic, rootId }: Place) => [id, topic ?? '', rootId ?? ''].join(':');

/** What a chat couldn't send waits here while its screen is closed, until sign-out. */
export const waitingFiles = {
  put: (place: Place, unsent: Unsent): void => void waiting.set(keyOf(place), unsent),
  take(place: Place): Unsent | null {
    const unsent = waiting.get(keyOf(place)) ?? null;
    waiting.delete(keyOf(place));
    return unsent;
  },
  clear(): void {
    for (const { files } of waiting.values()) for (const { uri } of files) if (uri.startsWith('blob:')) URL.revokeObjectURL(uri);
    waiting.clear();
  },
};

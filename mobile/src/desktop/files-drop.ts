import { isImageType } from '../crypto';
import type { PickedMedia } from './files-picker';
import { measure } from './files-pictures';

/** The largest dropped file that is copied: it passes through memory whole. */
export const DROP_COPY_MAX = 256 * 1024 * 1024;

export class DropTooLargeError extends Error {
  override name = 'DropTooLargeError';
  constructor(readonly fileName: string) {
    super(`${fileName} is too large to drop`);
  }
}

export type LocalMediaFile = Omit<PickedMedia, 'duration'>;

/** Puts a file where Telegram can read it, and yields its path. */
export type WriteCopy = (name: string, bytes: Uint8Array) => Promise<string>;

/** Copies a dropped file to the disk for Telegram, which takes files by their path: the page never learns a dropped file's own. */
export async function localMediaFromDrop(file: File, write: WriteCopy, sizeOf = measure): Promise<LocalMediaFile> {
  const { name, size } = file;
  if (size > DROP_COPY_MAX) throw new DropTooLargeError(name);
  const mime = file.type || 'application/octet-stream';
  const copy = { path: await write(name, new Uint8Array(await file.arrayBuffer())), name, mime, size };
  if (!isImageType(mime)) return { ...copy, kind: mime.startsWith('video/') ? 'video' : 'file' };
  const url = URL.createObjectURL(file);
  const sides = await sizeOf(url).finally(() => URL.revokeObjectURL(url));
  return sides ? { ...copy, kind: 'photo', ...sides } : { ...copy, kind: 'file' };
}

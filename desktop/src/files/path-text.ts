// Checks of a path's text, made before the path is looked up on the disk.
import { win32 } from 'node:path';

/** No system allows a longer path, and each missing part of a path costs a disk access. */
export const MAX_PATH = 32_767;

const volumeOf = (path: string) => win32.parse(win32.resolve(path)).root.toLowerCase();

/**
 * Whether a path is on a network share or a device that has none of the known paths. Such a path must be refused by its text: just to look
 * it up, Windows would sign in to the other computer with the user's credentials.
 */
export function onForeignShare(path: string, known: readonly string[]): boolean {
  if (process.platform !== 'win32') return false;
  const volume = volumeOf(path);
  return volume.startsWith('\\\\') && !known.some((each) => volumeOf(each) === volume);
}

// What can be told of a path by its text alone, before the disk is asked.
import { win32 } from 'node:path';

/** No system knows a longer path, and each missing part of one costs a question to the disk. */
export const MAX_PATH = 32_767;

const volumeOf = (path: string) => win32.parse(win32.resolve(path)).root.toLowerCase();

/**
 * Whether a path names a network share or a device on which none of the known paths lies. Windows signs in to another
 * computer with the user's credentials merely to resolve a path there, so such a one is refused by its text, unseen.
 */
export function onForeignShare(path: string, known: readonly string[]): boolean {
  if (process.platform !== 'win32') return false;
  const volume = volumeOf(path);
  return volume.startsWith('\\\\') && !known.some((each) => volumeOf(each) === volume);
}

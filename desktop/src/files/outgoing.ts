// Copies of files that are being sent to Telegram. They are stored with the account's data, as TDLib continues sending after a restart.
import { constants } from 'node:fs';
import { basename, dirname, join, relative, sep } from 'node:path';
import type { FileRoots } from '../bridge/bridge';
import { codeOf, retryWhileInUse } from '../lib';
import { chmod, copyFile, erase, mkdir, mkdtemp, stat, writeFile } from './disk';
import { confineTo, realish, safeName, under } from './local-paths';

/** A path inside Telegram's folder: the user, the account, and what the copies are for, such as a chat. */
const PLACE = /^\d+[/\\][A-Za-z0-9]{2,32}[/\\]outgoing[/\\][A-Za-z0-9-]{1,32}$/;

/** Copies in progress, with their folders. */
const copying = new Map<Promise<unknown>, string>();
/** Folders that are being deleted. */
const deleting = new Set<string>();

/** The recipient sees the name, so it is only cut to the length that file systems allow. */
const MAX_NAME_BYTES = 240;

const ensureFolder = (folder: string): Promise<void> =>
  mkdir(folder).catch((error: unknown) => {
    if (codeOf(error) !== 'EEXIST') throw error;
  });

/** Each copy has its own folder, so that files with the same name keep it and don't overwrite each other. */
async function createCopy(place: string, name: unknown, fill: (path: string) => Promise<void>): Promise<string> {
  // Not recursively: if the account was removed in the meantime, its folder must not be created again.
  for (const folder of [dirname(place), place]) await ensureFolder(folder);
  const folder = await mkdtemp(place + sep);
  try {
    const path = join(folder, safeName(name, MAX_NAME_BYTES));
    await fill(path);
    return path;
  } catch (error) {
    await erase(folder).catch(() => {});
    throw error;
  }
}

async function copyTo(roots: FileRoots, place: unknown, name: unknown, fill: (path: string) => Promise<void>): Promise<string> {
  const real = await confineTo(place, [roots.telegram]);
  const known = real !== null && PLACE.test(relative(await realish(roots.telegram), real));
  if (!known || [...deleting].some((folder) => under(real, folder, true))) throw new Error('unknown folder');
  const made = createCopy(real, name, fill);
  copying.set(made, real);
  return made.finally(() => copying.delete(made));
}

/** Writes a new copy and returns its path. */
export const writeOutgoing = (roots: FileRoots, place: unknown, name: unknown, content: Uint8Array): Promise<string> =>
  copyTo(roots, place, name, (path) => writeFile(path, content, { flag: 'wx', mode: 0o600 }));

/** Copies a file that the user has picked, unless it is too large for Telegram. */
export async function copyOutgoing(roots: FileRoots, place: unknown, from: string, largest: unknown): Promise<string> {
  if ((await stat(from)).size > Number(largest)) throw new Error('file too large');
  return copyTo(roots, place, basename(from), async (path) => {
    // Where the file system can, both files share their data until one of them changes.
    await copyFile(from, path, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
    // Some systems can't delete a read-only file.
    await chmod(path, 0o600);
  });
}

/** Deletes a folder of Telegram's data. Waits for copies that are still being written into it. */
export async function removeWithCopies(real: string): Promise<void> {
  deleting.add(real);
  try {
    await Promise.allSettled([...copying].flatMap(([made, place]) => (under(place, real, true) ? [made] : [])));
    await retryWhileInUse(() => erase(real));
  } finally {
    deleting.delete(real);
  }
}

// The page's access to files: only to the cache of decrypted and outgoing files, and to Telegram's data.
import { readdirSync, rmdirSync, unlinkSync } from 'node:fs';
import { join } from 'node:path';
import type { FileRoots, FileStat, OpenedFolder } from '../bridge/bridge';
import { TDLIB_DIR } from '../config';
import { codeOf, retryWhileInUse } from '../lib';
import { erase, lstat, mkdir, open, readdir, stat as status } from './disk';
import { confine, confineTo, openChecked, OUTSIDE, realish, safeName } from './local-paths';
import { removeWithCopies, writeOutgoing } from './outgoing';

const FOLDERS: readonly OpenedFolder[] = ['opened', 'forward', 'uploads', 'recordings'];

/** Far more than the page ever reads. A larger file could use up the shell's memory. */
const MAX_READ = 512 * 1024 * 1024;

export const roots = (profile: string): FileRoots => ({ opened: join(profile, 'opened'), telegram: join(profile, TDLIB_DIR) });

export async function read(roots: FileRoots, path: unknown): Promise<Uint8Array> {
  const { handle, size } = await openChecked(await confine(roots, path));
  try {
    if (size > MAX_READ) throw new Error('file too large to read whole');
    const bytes = new Uint8Array(size);
    let done = 0;
    while (done < size) {
      const { bytesRead } = await handle.read(bytes, done, size - done, done);
      if (bytesRead === 0) break;
      done += bytesRead;
    }
    return done === size ? bytes : bytes.slice(0, done);
  } finally {
    await handle.close();
  }
}

export async function stat(roots: FileRoots, path: unknown): Promise<FileStat | null> {
  const real = await confine(roots, path, true);
  try {
    const found = await status(real);
    return { size: found.isDirectory() ? 0 : found.size, directory: found.isDirectory() };
  } catch {
    return null;
  }
}

export async function list(roots: FileRoots, path: unknown): Promise<string[]> {
  const real = await confine(roots, path, true);
  return readdir(real).catch(() => []);
}

const writing = new Set<Promise<string>>();
const closedCaches = new Set<string>();

/** Returns the path of the new file. An existing file is never overwritten. */
export async function write(roots: FileRoots, folder: unknown, name: unknown, bytes: unknown): Promise<string> {
  if (closedCaches.has(roots.opened)) throw new Error('the app is quitting');
  const written = create(roots, folder, name, bytes);
  writing.add(written);
  return written.finally(() => writing.delete(written));
}

async function create(roots: FileRoots, folder: unknown, name: unknown, bytes: unknown): Promise<string> {
  if (!(bytes instanceof ArrayBuffer) && !ArrayBuffer.isView(bytes)) throw new Error('not bytes');
  const content = ArrayBuffer.isView(bytes) ? new Uint8Array(bytes.buffer, bytes.byteOffset, bytes.byteLength) : new Uint8Array(bytes);
  const known = FOLDERS.find((one) => one === folder);
  if (known === undefined) return writeOutgoing(roots, folder, name, content);

  const target = join(roots.opened, known);
  await mkdir(target, { recursive: true });
  if ((await confineTo(target, [roots.opened])) === null) throw new Error(OUTSIDE);

  const clean = safeName(safeName(name).replace(/^\.+/, ''));
  const dot = clean.lastIndexOf('.');
  const [stem, extension] = dot > 0 ? [clean.slice(0, dot), clean.slice(dot)] : [clean, ''];
  for (let n = 0; ; n++) {
    const path = join(target, n === 0 ? clean : `${stem} (${n})${extension}`);
    const handle = await open(path, 'wx', 0o600).catch((error: unknown) => {
      if (codeOf(error) === 'EEXIST') return null;
      throw error;
    });
    if (handle === null) continue;
    try {
      await handle.writeFile(content);
      await handle.close();
    } catch (error) {
      // Delete the incomplete file: nothing else knows its path.
      await handle.close().catch(() => {});
      await erase(path).catch(() => {});
      throw error;
    }
    return path;
  }
}

export async function remove(roots: FileRoots, path: unknown): Promise<void> {
  const real = await confine(roots, path);
  try {
    if ((await lstat(real)).isDirectory()) throw new Error('not a file');
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return;
    throw error;
  }
  await erase(real);
}

/** Works only inside Telegram's folder, to delete an account's data. */
export async function removeDirectory(roots: FileRoots, path: unknown): Promise<void> {
  const real = await confineTo(path, [roots.telegram]);
  if (real === null) throw new Error(OUTSIDE);
  await removeWithCopies(real);
}

/** Empties the cache except for the files to keep. A failure doesn't stop the other deletions: the first error is thrown at the end. */
export async function clearOpened(roots: FileRoots, keep: unknown, heldMs?: number): Promise<void> {
  if (!Array.isArray(keep)) throw new Error('no list of files to keep');
  const kept = new Set<string | null>();
  for (const path of keep) kept.add(await confineTo(path, [roots.opened]));
  const failures: unknown[] = [];
  const held: string[] = [];
  const attempt = (task: Promise<void>, failed = (error: unknown) => failures.push(error)): Promise<boolean> =>
    task.then(
      () => true,
      (error: unknown) => {
        failed(error);
        return false;
      },
    );

  /** Deletes an entry with its content, except for the files to keep. Returns whether the entry is gone. */
  const sweep = async (path: string): Promise<boolean> => {
    const found = await lstat(path).catch(() => null);
    if (found === null) return true;
    if (!found.isDirectory()) return !kept.has(path) && attempt(erase(path), () => held.push(path));
    let empty = true;
    const sweepAll = async () => {
      for (const name of await readdir(path)) if (!(await sweep(join(path, name)))) empty = false;
    };
    return (await attempt(sweepAll())) && empty && attempt(erase(path));
  };

  const cache = await realish(roots.opened);
  for (const name of await readdir(cache).catch(() => [])) await sweep(join(cache, name));
  // Retry only these files: the page may already be writing new ones.
  await Promise.all(held.map((path) => attempt(retryWhileInUse(() => erase(path), heldMs))));
  if (failures.length > 0) throw failures[0];
}

/** Empties the cache and refuses new files: a download that ends during the quit would otherwise stay on the disk. */
export async function closeCache(roots: FileRoots): Promise<void> {
  closedCaches.add(roots.opened);
  await Promise.allSettled(writing);
  await clearOpened(roots, []);
}

/** Accepts new files again: an update has failed at the last moment, so the app keeps running. */
export const reopenCache = (roots: FileRoots): void => void closedCaches.delete(roots.opened);

/** Deletes the folder synchronously. A file that another program holds open is skipped, and deleted at the next start. */
export function deleteFolderSync(folder: string, unlink = unlinkSync): void {
  const attempt = <T>(work: () => T): T | undefined => {
    try {
      return work();
    } catch {
      return undefined;
    }
  };
  for (const entry of attempt(() => readdirSync(folder, { withFileTypes: true })) ?? []) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) deleteFolderSync(path, unlink);
    else attempt(() => unlink(path));
  }
  attempt(() => rmdirSync(folder));
}

// The disk as it is. The runtime's own `fs` takes every file named "*.asar" for a folder: a user's own could be neither sent, opened nor deleted.
import { join } from 'node:path';
import { promises } from 'original-fs';
import { codeOf } from '../lib';

export const { chmod, copyFile, lstat, mkdir, mkdtemp, open, readdir, readFile, realpath, stat, writeFile } = promises;

/** Deletes a file, or a folder with all that can go. Node's own way for folders would ask the runtime's `fs` again. */
export async function erase(path: string): Promise<void> {
  try {
    if (!(await lstat(path)).isDirectory()) return await promises.unlink(path);
    const inside = await Promise.allSettled((await readdir(path)).map((name) => erase(join(path, name))));
    const failure = inside.find((outcome) => outcome.status === 'rejected');
    if (failure) throw failure.reason;
    await promises.rmdir(path);
  } catch (error) {
    // Whatever is gone already needs nobody.
    if (codeOf(error) !== 'ENOENT') throw error;
  }
}

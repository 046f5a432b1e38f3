// File functions that treat "*.asar" as an ordinary file. Electron's own `fs` takes it for a folder: users could neither send, open nor
// delete such a file.
import { join } from 'node:path';
import { promises } from 'original-fs';
import { codeOf } from '../lib';

export const { chmod, copyFile, lstat, mkdir, mkdtemp, open, readdir, readFile, realpath, stat, writeFile } = promises;

/** Deletes a file, or a folder as far as possible. Node's own function for folders would use Electron's `fs` again. */
export async function erase(path: string): Promise<void> {
  try {
    if (!(await lstat(path)).isDirectory()) return await promises.unlink(path);
    const inside = await Promise.allSettled((await readdir(path)).map((name) => erase(join(path, name))));
    const failure = inside.find((outcome) => outcome.status === 'rejected');
    if (failure) throw failure.reason;
    await promises.rmdir(path);
  } catch (error) {
    // Somebody else has deleted it already.
    if (codeOf(error) !== 'ENOENT') throw error;
  }
}

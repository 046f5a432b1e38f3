import { readdirSync } from 'node:fs';
import path from 'node:path';

/** The names of all files under a folder of a running app, whose folders come and go while they are read. */
export function filesIn(folder: string): string[] {
  try {
    return readdirSync(folder, { withFileTypes: true }).flatMap((entry) =>
      entry.isDirectory() ? filesIn(path.join(folder, entry.name)) : entry.name,
    );
  } catch (failure) {
    if ((failure as NodeJS.ErrnoException).code === 'ENOENT') return [];
    throw failure;
  }
}

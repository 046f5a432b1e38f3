import { readdirSync } from 'node:fs';
import path from 'node:path';

/** Returns the names of all files below a folder. The app is running: folders may appear and disappear meanwhile. */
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

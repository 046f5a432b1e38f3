import { chmodSync, copyFileSync, existsSync, mkdirSync } from 'node:fs';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import sevenZip from '7zip-bin';

const COPY = fileURLToPath(new URL('../../.cache/tools/7za', import.meta.url));

/** The packager's 7-Zip. In its npm package the program isn't executable. */
export function archiver() {
  if (!existsSync(COPY)) {
    mkdirSync(path.dirname(COPY), { recursive: true });
    copyFileSync(sevenZip.path7za, COPY);
    chmodSync(COPY, 0o755);
  }
  return COPY;
}

import { createHash } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import path from 'node:path';

/** Relative imports and re-exports. Imports of types count, too, because the demo contains the site's state. */
const IMPORTS = /(?:from |import ?\(?)'(\.[^']*)'/g;

/** Returns a hash of a module, of all modules that it imports, and of the files in `more`. */
export function sourceHash(entry: string, more: readonly string[] = []): string {
  const hash = createHash('sha256');
  const sources = new Set([path.normalize(entry)]);
  for (const source of sources) {
    const text = readFileSync(source, 'utf8');
    hash.update(text);
    for (const [, name = ''] of text.matchAll(IMPORTS)) {
      const found = ['.ts', '.tsx', '/index.ts'].map((end) => path.join(path.dirname(source), name + end)).find(existsSync);
      if (found) sources.add(found);
    }
  }
  for (const file of more) hash.update(readFileSync(file));
  return hash.digest('hex').slice(0, 16);
}

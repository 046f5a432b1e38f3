// Hashes source files, to tell whether they have changed since the last build.
import { createHash } from 'node:crypto';
import { readdirSync, readFileSync, statSync } from 'node:fs';
import path from 'node:path';

/** Environment variables that end up in the build. */
const SETTINGS = ['TELEGRAM_API_ID', 'TELEGRAM_API_HASH', 'TESSARINE_MAPS'];
const OUTPUT_FOLDERS = /(^|[/\\])(dist|generated|node_modules)$/;

function* filesIn(place) {
  if (!statSync(place).isDirectory()) yield place;
  else for (const name of OUTPUT_FOLDERS.test(place) ? [] : readdirSync(place).toSorted()) yield* filesIn(path.join(place, name));
}

/** One hash of the contents of all these files and folders. */
export function sourceHash(places) {
  const hash = createHash('sha256').update(JSON.stringify(SETTINGS.map((name) => process.env[name] ?? '')));
  for (const place of places) for (const file of filesIn(place)) hash.update(file).update(readFileSync(file)).update('\0');
  return hash.digest('hex');
}

// Tells whether sources have changed since something was built from them.
import { createHash } from 'node:crypto';
import { readdirSync, readFileSync, statSync } from 'node:fs';
import path from 'node:path';

/** They go into what is built. */
const SETTINGS = ['TELEGRAM_API_ID', 'TELEGRAM_API_HASH', 'TESSARINE_MAPS'];
const MADE = /(^|[/\\])(dist|generated|node_modules)$/;

function* filesIn(place) {
  if (!statSync(place).isDirectory()) yield place;
  else for (const name of MADE.test(place) ? [] : readdirSync(place).toSorted()) yield* filesIn(path.join(place, name));
}

/** One text for all that these files and folders hold. */
export function stampOf(places) {
  const hash = createHash('sha256').update(JSON.stringify(SETTINGS.map((name) => process.env[name] ?? '')));
  for (const place of places) for (const file of filesIn(place)) hash.update(file).update(readFileSync(file)).update('\0');
  return hash.digest('hex');
}

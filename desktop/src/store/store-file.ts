// A file with small values. After a power failure it has either all the old values or all the new ones.
import { open, readdir, readFile, rename, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { codeOf, isRecord, retryWhileInUse } from '../lib';

const VERSION = 3;
export const KEY = /^[A-Za-z0-9._-]{1,120}$/;
const NEWER = 'The store file was written by a newer version of the app; it is left untouched.';

/** How long a virus scanner may hold the file before a change gives up. */
const BLOCKED_MS = 5000;

export interface Loaded {
  items: Map<string, string>;
  /** Keys that can be read only with Touch ID. */
  protectedKeys: Set<string>;
  state: 'ok' | 'missing' | 'damaged' | 'newer';
}

const empty = (state: Loaded['state']): Loaded => ({ items: new Map(), protectedKeys: new Set(), state });

function parse(text: string): Loaded {
  let raw: unknown;
  try {
    raw = JSON.parse(text);
  } catch {
    return empty('damaged');
  }
  if (!isRecord(raw)) return empty('damaged');
  if (Number.isInteger(raw['v']) && (raw['v'] as number) > VERSION) return empty('newer');
  if (raw['v'] !== VERSION || !isRecord(raw['items'])) return empty('damaged');
  const items = new Map<string, string>();
  for (const [key, value] of Object.entries(raw['items'])) if (KEY.test(key) && typeof value === 'string') items.set(key, value);
  const listed: unknown[] = Array.isArray(raw['protected']) ? raw['protected'] : [];
  return { items, protectedKeys: new Set(listed.filter((key): key is string => typeof key === 'string' && items.has(key))), state: 'ok' };
}

/** Throws if the file exists but can't be read. If it counted as missing, the next change would overwrite it. */
export async function load(file: string): Promise<Loaded> {
  try {
    return parse(await readFile(file, 'utf8'));
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return empty('missing');
    throw error;
  }
}

export function refuseNewer({ state }: Loaded): void {
  if (state === 'newer') throw new Error(NEWER);
}

const move = (from: string, to: string): Promise<void> => retryWhileInUse(() => rename(from, to), BLOCKED_MS);

/** Until the folder is flushed, a power failure can undo a rename. Windows can't flush folders, so errors are ignored. */
async function flushFolder(folder: string): Promise<void> {
  const handle = await open(folder, 'r').catch(() => null);
  await handle?.sync().catch(() => {});
  await handle?.close();
}

const cleaned = new Set<string>();

/** Removes temporary files that crashes have left, once per start. No other process uses this profile. */
async function removeLeftovers(file: string): Promise<void> {
  if (cleaned.has(file)) return;
  cleaned.add(file);
  const [folder, start] = [dirname(file), `${basename(file)}.`];
  const left = (await readdir(folder)).filter((name) => name.startsWith(start) && /^\d+\.tmp$/.test(name.slice(start.length)));
  for (const name of left) await rm(join(folder, name), { force: true });
}

export async function replace(file: string, loaded: Loaded): Promise<void> {
  refuseNewer(loaded);
  const { items, protectedKeys, state } = loaded;
  const temporary = `${file}.${process.pid}.tmp`;
  if (state === 'damaged') await move(file, `${file}.corrupt-${Date.now()}`);
  await removeLeftovers(file).catch(() => {});
  const create = () => open(temporary, 'wx', 0o600);
  try {
    const handle = await create().catch(async (error: unknown) => {
      if (codeOf(error) !== 'EEXIST') throw error;
      await rm(temporary, { force: true });
      return create();
    });
    try {
      await handle.writeFile(JSON.stringify({ v: VERSION, items: Object.fromEntries(items), protected: [...protectedKeys] }));
      await handle.sync();
    } finally {
      await handle.close();
    }
    await move(temporary, file);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
  await flushFolder(dirname(file));
}

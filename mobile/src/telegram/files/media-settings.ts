import { AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY, getItemAsync, setItemAsync } from '../../desktop/sealed-store';
import { DEFAULT_AUTO, type AutoDownload } from '../../tg-core';

/** How long and how much of an account's media stays on this computer. */
export interface StoragePolicy {
  /** 0 for ever. */
  keepDays: number;
  maxBytes: number;
}

export interface MediaSettings {
  storage: StoragePolicy;
  auto: AutoDownload;
  /** When the storage policy last ran, in ms since 1970; 0 for never. */
  lastApplied: number;
}

export const DEFAULT_STORAGE: StoragePolicy = { keepDays: 7, maxBytes: 2 * 1024 ** 3 };

const plain = { keychainAccessible: AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY } as const;
const entryOf = (account: string) => `tessarine.tg.media.${account.replace(/[^\w.-]/g, '_')}`;

const cache = new Map<string, Promise<MediaSettings>>();

/** Takes over what has the default's type; any other value is damaged. */
function over<T extends object>(defaults: T, stored: unknown): T {
  const given = (typeof stored === 'object' && stored !== null ? stored : {}) as Record<string, unknown>;
  const entries = Object.entries(defaults).map(([name, value]) => [name, typeof given[name] === typeof value ? given[name] : value]);
  return Object.fromEntries(entries) as T;
}

function objectIn(text: string | null): Record<string, unknown> {
  try {
    return (JSON.parse(text ?? '{}') as Record<string, unknown> | null) ?? {};
  } catch {
    // Nobody can read it any more: the next change writes it anew.
    return {};
  }
}

function parse(text: string | null): MediaSettings {
  const stored = objectIn(text);
  const { lastApplied } = over({ lastApplied: 0 }, stored);
  return { storage: over(DEFAULT_STORAGE, stored.storage), auto: over(DEFAULT_AUTO, stored.auto), lastApplied };
}

/** Fails when the store can't be read now: write nothing back then. */
export function readMediaSettings(account: string): Promise<MediaSettings> {
  const known = cache.get(account);
  if (known) return known;
  const read = getItemAsync(entryOf(account), plain).then(parse);
  cache.set(account, read);
  read.catch(() => {
    if (cache.get(account) === read) cache.delete(account);
  });
  return read;
}

/** The defaults stand in for settings that can't be read now. */
export const loadMediaSettings = (account: string): Promise<MediaSettings> =>
  readMediaSettings(account).catch(() => ({ storage: DEFAULT_STORAGE, auto: DEFAULT_AUTO, lastApplied: 0 }));

/** Readers see them at once, unless they can't be stored: then what was there before holds on. */
export async function saveMediaSettings(account: string, { storage, auto, lastApplied }: MediaSettings): Promise<void> {
  const settings = { storage, auto, lastApplied };
  const saved = Promise.resolve(settings);
  cache.set(account, saved);
  try {
    await setItemAsync(entryOf(account), JSON.stringify(settings), plain);
  } catch (failure) {
    if (cache.get(account) === saved) cache.delete(account);
    throw failure;
  }
}

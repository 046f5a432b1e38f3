import { AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY, getItemAsync, setItemAsync } from '../../desktop/sealed-store';
import { DEFAULT_AUTO, type AutoDownload } from '../../tg-core';

/** How long and how much of an account's media stays on this computer. */
export interface StoragePolicy {
  /** 0 for no limit. */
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

/** Fills in the defaults. A stored value of another type is damaged and therefore ignored. */
function withStored<T extends object>(defaults: T, stored: unknown): T {
  const given = (typeof stored === 'object' && stored !== null ? stored : {}) as Record<string, unknown>;
  const entries = Object.entries(defaults).map(([name, value]) => [name, typeof given[name] === typeof value ? given[name] : value]);
  return Object.fromEntries(entries) as T;
}

function objectIn(text: string | null): Record<string, unknown> {
  try {
    return (JSON.parse(text ?? '{}') as Record<string, unknown> | null) ?? {};
  } catch {
    // The stored text is damaged. The next change overwrites it.
    return {};
  }
}

function parse(text: string | null): MediaSettings {
  const stored = objectIn(text);
  const { lastApplied } = withStored({ lastApplied: 0 }, stored);
  return { storage: withStored(DEFAULT_STORAGE, stored.storage), auto: withStored(DEFAULT_AUTO, stored.auto), lastApplied };
}

/** Fails if the store can't be read now. Don't save settings then, as that would overwrite the stored ones. */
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

/** Returns the defaults if the settings can't be read now. */
export const loadMediaSettings = (account: string): Promise<MediaSettings> =>
  readMediaSettings(account).catch(() => ({ storage: DEFAULT_STORAGE, auto: DEFAULT_AUTO, lastApplied: 0 }));

/** Saves the settings. Readers get them immediately. If they can't be stored, the old ones apply again. */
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

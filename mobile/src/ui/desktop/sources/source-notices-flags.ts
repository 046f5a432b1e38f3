import { AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY, getItemAsync, setItemAsync } from '../../../desktop/sealed-store';

/** A store for small texts that aren't secret, on this computer. */
export interface FlagStore {
  read(key: string): Promise<string | null>;
  write(key: string, text: string): Promise<void>;
}

const plain = { keychainAccessible: AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY } as const;

export const plainFlagStore = (): FlagStore => ({
  read: (key) => getItemAsync(key, plain),
  write: (key, text) => setItemAsync(key, text, plain),
});

/** Whether a flag is set. One that can't be read counts as not set. */
export async function isSet(store: FlagStore, key: string): Promise<boolean> {
  try {
    return (await store.read(key)) === '1';
  } catch {
    return false;
  }
}

import { AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY, getItemAsync, setItemAsync } from '../../../desktop/sealed-store';

/** Small texts of this computer that are no secrets. */
export interface FlagStore {
  read(key: string): Promise<string | null>;
  write(key: string, text: string): Promise<void>;
}

const plain = { keychainAccessible: AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY } as const;

export const plainFlagStore = (): FlagStore => ({
  read: (key) => getItemAsync(key, plain),
  write: (key, text) => setItemAsync(key, text, plain),
});

/** A flag that can't be read isn't set. */
export async function isSet(store: FlagStore, key: string): Promise<boolean> {
  try {
    return (await store.read(key)) === '1';
  } catch {
    return false;
  }
}

const introKey = (userId: number) => `tessarine.tg.intro.${userId}`;

/** Whether this user has been told what connecting Telegram means. */
export const introSeen = (store: FlagStore, userId: number): Promise<boolean> => isSet(store, introKey(userId));
export const markIntroSeen = (store: FlagStore, userId: number): Promise<void> => store.write(introKey(userId), '1');

/** Where the settings begin with Telegram. */
export const telegramEntryRoute = async (store: FlagStore, userId: number): Promise<'TgAccounts' | 'TgIntro'> =>
  (await introSeen(store, userId)) ? 'TgAccounts' : 'TgIntro';

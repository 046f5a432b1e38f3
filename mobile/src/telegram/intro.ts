import { AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY, getItemAsync, setItemAsync } from '../desktop/sealed-store';

const plain = { keychainAccessible: AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY } as const;
const introKey = (userId: number) => `tessarine.tg.intro.${userId}`;

/** Whether this user has seen the introduction to Telegram. */
export const introSeen = (userId: number): Promise<boolean> =>
  getItemAsync(introKey(userId), plain).then(
    (text) => text === '1',
    () => false,
  );

/** If this fails, the introduction is shown again next time. */
export const markIntroSeen = (userId: number): Promise<void> => setItemAsync(introKey(userId), '1', plain).catch(() => {});

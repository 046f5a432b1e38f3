import type { SealedItems } from '../core/biometric-store';
import { bridge, type StoreScope } from './bridge';

export const AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY = 'kSecAttrAccessibleAfterFirstUnlockThisDeviceOnly';
export const WHEN_PASSCODE_SET_THIS_DEVICE_ONLY = 'kSecAttrAccessibleWhenPasscodeSetThisDeviceOnly';

export interface SealedStoreOptions {
  requireAuthentication?: boolean;
  authenticationPrompt?: string;
  keychainAccessible?: typeof AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY | typeof WHEN_PASSCODE_SET_THIS_DEVICE_ONLY;
}

const scopeOf = (options: SealedStoreOptions): StoreScope =>
  options.requireAuthentication || options.keychainAccessible === WHEN_PASSCODE_SET_THIS_DEVICE_ONLY ? 'secret' : 'plain';

export async function getItemAsync(key: string, options: SealedStoreOptions = {}): Promise<string | null> {
  const { store } = bridge();
  const scope = scopeOf(options);
  const { value, refused } = options.requireAuthentication
    ? await store.get(scope, key, { prompt: options.authenticationPrompt ?? 'Tessarine' })
    : await store.get(scope, key);
  if (refused) throw new Error('Authentication was cancelled.');
  return value;
}

export async function setItemAsync(key: string, value: string, options: SealedStoreOptions = {}): Promise<void> {
  const { store } = bridge();
  if (options.requireAuthentication) await store.set(scopeOf(options), key, value, { auth: true });
  else await store.set(scopeOf(options), key, value);
}

export async function deleteItemAsync(key: string, options: SealedStoreOptions = {}): Promise<void> {
  await bridge().store.remove(scopeOf(options), key);
}

export const sealedItems: SealedItems<SealedStoreOptions> = { getItemAsync, setItemAsync, deleteItemAsync };

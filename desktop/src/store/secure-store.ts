// The store of this profile. It uses Electron's `safeStorage` and Touch ID.
import { app, safeStorage } from 'electron';
import type { StoreRead } from '../bridge/bridge';
import { prompt } from './biometric';
import { createStore } from './sealed-store';

let shared: ReturnType<typeof createStore> | undefined;
const store = () => (shared ??= createStore({ folder: app.getPath('userData'), sealing: safeStorage, prompt }));

export const get = (scope: unknown, key: unknown, auth?: unknown): Promise<StoreRead> => store().get(scope, key, auth);
export const set = (scope: unknown, key: unknown, value: unknown, options?: { auth?: boolean }): Promise<void> =>
  store().set(scope, key, value, options);
export const remove = (scope: unknown, key: unknown): Promise<void> => store().remove(scope, key);

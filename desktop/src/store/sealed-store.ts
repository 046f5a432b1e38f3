// Small values that the page keeps between runs. Secrets are encrypted with the system's key store, the others are stored as plain text.
import { join } from 'node:path';
import type { StoreRead, StoreScope } from '../bridge/bridge';
import { PRODUCT_NAME } from '../config';
import { KEY, load, refuseNewer, replace } from './store-file';

const FILES: Record<StoreScope, string> = { secret: 'telegram-secrets.json', plain: 'telegram-accounts.json' };
const MAX_VALUE = 64 * 1024;
const MAX_STORED = 128 * 1024;
const TOO_LARGE = 'Store value too large.';

/** The part of Electron's `safeStorage` that is used here. It encrypts with a key from the system's key store. */
export interface Sealing {
  isEncryptionAvailable(): boolean;
  encryptString(text: string): Buffer;
  decryptString(sealed: Buffer): string;
}

export interface StoreDeps {
  folder: string;
  sealing: Sealing;
  /** Shows the Touch ID prompt. Resolves to true if the user passed it. */
  prompt(reason: string): Promise<boolean>;
}

function checked(scope: unknown, key: unknown): [StoreScope, string] {
  if (scope !== 'secret' && scope !== 'plain') throw new Error('Unknown store scope.');
  if (typeof key !== 'string' || !KEY.test(key)) throw new Error('Malformed store key.');
  return [scope, key];
}

function reasonOf(auth: unknown): string {
  const prompt = typeof auth === 'object' && auth !== null && 'prompt' in auth ? auth.prompt : undefined;
  return typeof prompt === 'string' && prompt !== '' ? prompt : PRODUCT_NAME;
}

/** Throws while the key store is locked. If the page were told that there is no value, it might delete the data that the value decrypts. */
function unsealed(sealing: Sealing, stored: string): string {
  try {
    return sealing.decryptString(Buffer.from(stored, 'base64'));
  } catch {
    throw new Error('The stored value cannot be unsealed.');
  }
}

export function createStore({ folder, sealing, prompt }: StoreDeps) {
  // Each change reads and replaces the whole file, so it must wait for the one before, or it would undo that one.
  const last: Record<StoreScope, Promise<unknown>> = { secret: Promise.resolve(), plain: Promise.resolve() };
  function inTurn<T>(scope: StoreScope, task: (file: string) => Promise<T>): Promise<T> {
    const turn = last[scope].then(() => task(join(folder, FILES[scope])));
    last[scope] = turn.catch(() => {});
    return turn;
  }

  return {
    /** The value is null if there is none. If it can't be read, this throws. */
    async get(rawScope: unknown, rawKey: unknown, auth?: unknown): Promise<StoreRead> {
      const [scope, key] = checked(rawScope, rawKey);
      const loaded = await inTurn(scope, load);
      refuseNewer(loaded);
      const { items, protectedKeys } = loaded;
      const stored = items.get(key);
      if (stored === undefined) return { value: null, refused: false };
      const asks = (auth !== undefined && auth !== null) || protectedKeys.has(key);
      // The prompt may stay open for minutes. It is outside the queue, so that no other call waits for it.
      if (asks && !(await prompt(reasonOf(auth)))) return { value: null, refused: true };
      if (scope === 'plain') return { value: stored, refused: false };
      return { value: unsealed(sealing, stored), refused: false };
    },

    async set(rawScope: unknown, rawKey: unknown, value: unknown, options?: { auth?: boolean }): Promise<void> {
      const [scope, key] = checked(rawScope, rawKey);
      if (typeof value !== 'string' || Buffer.byteLength(value) > MAX_VALUE) throw new Error(TOO_LARGE);
      await inTurn(scope, async (file) => {
        const loaded = await load(file);
        if (scope === 'secret' && !sealing.isEncryptionAvailable()) throw new Error('Sealed storage is not available.');
        const stored = scope === 'secret' ? sealing.encryptString(value).toString('base64') : value;
        if (stored.length > MAX_STORED) throw new Error(TOO_LARGE);
        loaded.items.set(key, stored);
        if (scope === 'secret' && options?.auth === true) loaded.protectedKeys.add(key);
        else loaded.protectedKeys.delete(key);
        await replace(file, loaded);
      });
    },

    async remove(rawScope: unknown, rawKey: unknown): Promise<void> {
      const [scope, key] = checked(rawScope, rawKey);
      await inTurn(scope, async (file) => {
        const loaded = await load(file);
        refuseNewer(loaded);
        if (!loaded.items.delete(key)) return;
        loaded.protectedKeys.delete(key);
        await replace(file, loaded);
      });
    },
  };
}

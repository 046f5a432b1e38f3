import { b64Decode, b64Encode } from './sodium';
import type { UnlockedKey } from './user-key';

/** Stores a single text. */
export interface KeyStore {
  get(): string | null;
  set(text: string): void;
  clear(): void;
}

export function memoryKeyStore(): KeyStore {
  let kept: string | null = null;
  return {
    get: () => kept,
    set: (text) => void (kept = text),
    clear: () => void (kept = null),
  };
}

export const IDLE_MS = 30 * 60 * 1000;

let store = memoryKeyStore();
let idleMs = IDLE_MS;

export function setKeyStore(next: KeyStore, options: { idleMs?: number } = {}): void {
  store = next;
  idleMs = options.idleMs ?? IDLE_MS;
}

export const keyIdleMs = (): number => idleMs;

interface Kept {
  user_id: number;
  public_key: string;
  secret_key: string;
  active_at: number;
}

/** Reads the stored key. If it is unreadable, it is deleted. */
function read(): Kept | null {
  const text = store.get();
  if (text === null) return null;
  try {
    const kept: unknown = JSON.parse(text);
    if (typeof kept === 'object' && kept !== null) return kept as Kept;
  } catch {
    // Deleted below.
  }
  store.clear();
  return null;
}

export function storeUnlockedKey(key: UnlockedKey, now: number = Date.now()): void {
  const kept: Kept = { user_id: key.userId, public_key: b64Encode(key.publicKey), secret_key: b64Encode(key.secretKey), active_at: now };
  store.set(JSON.stringify(kept));
}

/** Returns a copy of the stored key, or null. A key of another user, or one that was idle for too long, is deleted. */
export function loadUnlockedKey(userId: number, now: number = Date.now()): UnlockedKey | null {
  const kept = read();
  if (!kept) return null;
  try {
    // Written so that an `active_at` that isn't a number counts as expired.
    if (kept.user_id === userId && now - kept.active_at <= idleMs)
      return { userId, publicKey: b64Decode(kept.public_key), secretKey: b64Decode(kept.secret_key) };
  } catch {
    // The stored key is damaged: it is deleted below.
  }
  store.clear();
  return null;
}

export function touchUnlockedKey(now: number = Date.now()): void {
  const kept = read();
  if (kept) store.set(JSON.stringify({ ...kept, active_at: now }));
}

export const forgetUnlockedKey = (): void => store.clear();

import { b64Decode, b64Encode } from './sodium';
import type { UnlockedKey } from './user-key';

/** Holds one text. */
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

/** A kept text that can't be read is dropped. */
function read(): Kept | null {
  const text = store.get();
  if (text === null) return null;
  try {
    const kept: unknown = JSON.parse(text);
    if (typeof kept === 'object' && kept !== null) return kept as Kept;
  } catch {
    // Dropped below.
  }
  store.clear();
  return null;
}

export function storeUnlockedKey(key: UnlockedKey, now: number = Date.now()): void {
  const kept: Kept = { user_id: key.userId, public_key: b64Encode(key.publicKey), secret_key: b64Encode(key.secretKey), active_at: now };
  store.set(JSON.stringify(kept));
}

/** A fresh copy of the key, or null; a key of another user or idle for too long is gone from then on. */
export function loadUnlockedKey(userId: number, now: number = Date.now()): UnlockedKey | null {
  const kept = read();
  if (!kept) return null;
  try {
    // Written so that a time that is no number counts as over.
    if (kept.user_id === userId && now - kept.active_at <= idleMs)
      return { userId, publicKey: b64Decode(kept.public_key), secretKey: b64Decode(kept.secret_key) };
  } catch {
    // Damaged: dropped below.
  }
  store.clear();
  return null;
}

export function touchUnlockedKey(now: number = Date.now()): void {
  const kept = read();
  if (kept) store.set(JSON.stringify({ ...kept, active_at: now }));
}

export const forgetUnlockedKey = (): void => store.clear();

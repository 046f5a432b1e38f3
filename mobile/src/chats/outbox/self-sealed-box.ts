import { fromUtf8, sodiumReady, toUtf8, type UnlockedKey, wipe } from '../../crypto';

/** Returns a copy of the user's key, or null while the key is locked. The caller overwrites the copy after use. */
export type GetUnlockedKey = () => UnlockedKey | null;

/** Encrypts data for the user's own key, so that it can be read again only after an unlock. */
export class SelfSealedBox {
  readonly #lend: GetUnlockedKey;
  #publicKey: Uint8Array | null = null;

  constructor(lend: GetUnlockedKey) {
    this.#lend = lend;
    this.remember();
  }

  /** Stores the public key. It is enough to encrypt data after a lock. */
  remember(): void {
    const key = this.#lend();
    if (!key) return;
    wipe(key.secretKey);
    this.#publicKey = key.publicKey;
  }

  /** Encrypts the bytes and overwrites the originals. */
  async close(plain: Uint8Array): Promise<Uint8Array> {
    try {
      const sodium = await sodiumReady();
      if (!this.#publicKey) throw new Error('The user has no key yet.');
      return sodium.crypto_box_seal(plain, this.#publicKey);
    } finally {
      wipe(plain);
    }
  }

  closeValue = (value: unknown): Promise<Uint8Array> => this.close(toUtf8(JSON.stringify(value)));

  /** Throws while the key is locked, and if the data was encrypted for another key. */
  async open(sealed: Uint8Array): Promise<Uint8Array> {
    const sodium = await sodiumReady();
    const key = this.#lend();
    if (!key) throw new Error('The key is locked.');
    try {
      return sodium.crypto_box_seal_open(sealed, key.publicKey, key.secretKey);
    } finally {
      wipe(key.secretKey);
    }
  }

  async openValue<T>(sealed: Uint8Array): Promise<T> {
    const plain = await this.open(sealed);
    try {
      return JSON.parse(fromUtf8(plain)) as T;
    } finally {
      wipe(plain);
    }
  }
}

import { fromUtf8, sodiumReady, toUtf8, type UnlockedKey, wipe } from '../../crypto';

/** Lends copies of the user's key, null while it is locked. */
export type GetUnlockedKey = () => UnlockedKey | null;

/** What only an unlock of the user's own key opens again. */
export class SelfSealedBox {
  readonly #lend: GetUnlockedKey;
  #publicKey: Uint8Array | null = null;

  constructor(lend: GetUnlockedKey) {
    this.#lend = lend;
    this.remember();
  }

  /** Takes the public half, with which one seals after the key has gone. */
  remember(): void {
    const key = this.#lend();
    if (!key) return;
    wipe(key.secretKey);
    this.#publicKey = key.publicKey;
  }

  /** Overwrites the plain bytes. */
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

  /** Fails while the key is locked, and for another key than it was sealed to. */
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

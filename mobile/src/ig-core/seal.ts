import { b64Decode, b64Encode, fromUtf8, sodiumReady, wipe } from '../crypto';

export interface SealKeyPair {
  publicKey: string;
  /** Decrypts one response. A second call fails. */
  open(sealed: string): string;
}

/** Creates a key pair for a single response of the site. It is never stored. */
export const sodiumSeal = {
  async keyPair(): Promise<SealKeyPair> {
    const sodium = await sodiumReady();
    const { publicKey, privateKey } = sodium.crypto_box_keypair();
    let used = false;
    return {
      publicKey: b64Encode(publicKey),
      open(sealed) {
        if (used) throw new Error('This key pair was used already');
        used = true;
        try {
          return fromUtf8(sodium.crypto_box_seal_open(b64Decode(sealed), publicKey, privateKey));
        } finally {
          wipe(privateKey);
        }
      },
    };
  },
};

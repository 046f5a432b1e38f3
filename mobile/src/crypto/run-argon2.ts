import sodium from 'libsodium-wrappers-sumo';

export interface Argon2Task {
  password: Uint8Array;
  salt: Uint8Array;
  opslimit: number;
  memlimit: number;
}
export type Argon2Answer = { key: Uint8Array<ArrayBuffer> } | { failure: string };

const messageOf = (failure: unknown): string =>
  failure instanceof Error || (typeof failure === 'object' && failure !== null && 'message' in failure)
    ? String(failure.message)
    : String(failure);

/** Runs Argon2id in the calling thread. */
export async function runArgon2({ password, salt, opslimit, memlimit }: Argon2Task): Promise<Argon2Answer> {
  try {
    await sodium.ready;
    const algorithm = sodium.crypto_pwhash_ALG_ARGON2ID13;
    return { key: new Uint8Array(sodium.crypto_pwhash(32, password, salt, opslimit, memlimit, algorithm)) };
  } catch (failure) {
    return { failure: messageOf(failure) };
  }
}

import { b64Decode, concat, sodiumReady, wipe } from './sodium';

export const KDF_OPSLIMIT_MIN = 2;
export const KDF_OPSLIMIT_MAX = 4;
export const KDF_MEMLIMIT_MIN = 64 * 1024 * 1024;
export const KDF_MEMLIMIT_MAX = 256 * 1024 * 1024;

const HASH_BYTES = 32;

/** HMAC-SHA-256 for keys of up to 32 bytes and of more than 64. */
export async function hmacSha256(key: Uint8Array, message: Uint8Array): Promise<Uint8Array> {
  const sodium = await sodiumReady();
  if (key.length > 32 && key.length <= 64) throw new RangeError('An HMAC key of 33 to 64 bytes is not supported.');
  // libsodium takes a key of exactly 32 bytes. Padding a shorter one with zeros doesn't change the result: HMAC itself does the same.
  const prepared = key.length > 64 ? sodium.crypto_hash_sha256(key) : new Uint8Array(32);
  if (key.length <= 32) prepared.set(key);
  try {
    return sodium.crypto_auth_hmacsha256(message, prepared);
  } finally {
    wipe(prepared);
  }
}

export async function hkdfSha256(ikm: Uint8Array, salt: Uint8Array, info: Uint8Array, length: number): Promise<Uint8Array> {
  if (!Number.isInteger(length) || length < 1 || length > 255 * HASH_BYTES) throw new RangeError('HKDF output length out of range.');
  const output = new Uint8Array(length);
  const prk = await hmacSha256(salt, ikm);
  let block = new Uint8Array();
  try {
    for (let at = 0, count = 1; at < length; at += HASH_BYTES, count++) {
      const message = concat(block, info, Uint8Array.of(count));
      wipe(block);
      try {
        block = new Uint8Array(await hmacSha256(prk, message));
      } finally {
        wipe(message);
      }
      output.set(block.subarray(0, length - at), at);
    }
    return output;
  } finally {
    wipe(prk, block);
  }
}

/** HKDF-SHA-256 with a salt of 32 zero bytes and 32 bytes of output, as every key here is derived. */
export const hkdf = (ikm: Uint8Array, info: Uint8Array): Promise<Uint8Array> => hkdfSha256(ikm, new Uint8Array(32), info, 32);

/** The parameters for hashing a one-time secret's password. Without `pwnorm` the password is hashed as typed. */
export interface KdfParams {
  salt: string;
  opslimit: number;
  memlimit: number;
  pwnorm?: number;
}

const within = (value: unknown, least: number, most: number): boolean =>
  Number.isInteger(value) && (value as number) >= least && (value as number) <= most;

/** Whether parameters from the site are within the allowed limits. Call it only after `sodiumReady`. */
export function areSaneKdfParams(params: { [field in keyof KdfParams]?: unknown }): params is KdfParams {
  const { salt, opslimit, memlimit, pwnorm } = params;
  if (!within(opslimit, KDF_OPSLIMIT_MIN, KDF_OPSLIMIT_MAX) || !within(memlimit, KDF_MEMLIMIT_MIN, KDF_MEMLIMIT_MAX)) return false;
  if (pwnorm !== undefined && pwnorm !== 0 && pwnorm !== 1) return false;
  if (typeof salt !== 'string') return false;
  try {
    return b64Decode(salt).length === 16;
  } catch {
    return false;
  }
}

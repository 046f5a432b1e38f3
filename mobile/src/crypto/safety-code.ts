import { b64Decode, sodiumReady } from './sodium';

const CROCKFORD = '0123456789ABCDEFGHJKMNPQRSTVWXYZ';

/** Returns the safety code of a public key: XXXX-XXXX-XXXX. Two people compare it outside the app to verify each other's key. */
export async function safetyCode(publicKey: string): Promise<string> {
  const sodium = await sodiumReady();
  const digest = sodium.crypto_hash_sha256(b64Decode(publicKey));
  const bits = new DataView(digest.buffer, digest.byteOffset).getBigUint64(0) >> 4n;
  const digits = Array.from({ length: 12 }, (_, place) => CROCKFORD.charAt(Number((bits >> BigInt(55 - 5 * place)) & 31n)));
  return [0, 4, 8].map((start) => digits.slice(start, start + 4).join('')).join('-');
}

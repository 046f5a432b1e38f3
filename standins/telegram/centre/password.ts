// The second password of a sign-in. TDLib proves that it knows the password, but never sends it (SRP).
import { createHash, getDiffieHellman, pbkdf2Sync, randomBytes } from 'node:crypto';
import type { Value } from './codec';

const group = getDiffieHellman('modp14');
const P = group.getPrime();
const G = Buffer.concat([Buffer.alloc(P.length - 1), group.getGenerator()]);

const sha256 = (...parts: Buffer[]) => createHash('sha256').update(Buffer.concat(parts)).digest();
const salted = (data: Buffer, salt: Buffer) => sha256(salt, data, salt);
const number = (bytes: Buffer) => BigInt(`0x${bytes.toString('hex')}`);
const bytes = (value: bigint) => Buffer.from(value.toString(16).padStart(2 * P.length, '0'), 'hex');
const prime = number(P);

function power(base: bigint, exponent: bigint): bigint {
  let result = 1n;
  for (let factor = base % prime, left = exponent; left > 0n; left >>= 1n, factor = (factor * factor) % prime)
    if (left & 1n) result = (result * factor) % prime;
  return result;
}

/** Returns the challenge for TDLib, and a check of its answer. */
export function secondPassword(password: string, hint: string): { question: Value; isProof(answer: Value): boolean } {
  const [salt1, salt2, secret] = [randomBytes(16), randomBytes(16), randomBytes(256)] as const;
  const first = salted(salted(Buffer.from(password), salt1), salt2);
  const verifier = power(number(G), number(salted(pbkdf2Sync(first, salt1, 100_000, 64, 'sha512'), salt2)));
  const ours = bytes((number(sha256(P, G)) * verifier + power(number(G), number(secret))) % prime);
  const algorithm = 'passwordKdfAlgoSHA256SHA256PBKDF2HMACSHA512iter100000SHA256ModPow';
  return {
    question: {
      has_recovery: true,
      has_password: true,
      current_algo: { _: algorithm, salt1, salt2, g: group.getGenerator()[0], p: P },
      srp_B: ours,
      srp_id: 1,
      hint,
      new_algo: { _: 'passwordKdfAlgoUnknown' },
      new_secure_algo: { _: 'securePasswordKdfAlgoUnknown' },
    },
    isProof({ A: theirs, M1: proof }) {
      const common = power(number(theirs) * power(verifier, number(sha256(theirs, ours))), number(secret));
      const [p, g] = [sha256(P), sha256(G)];
      const both = Buffer.from(p.map((byte, at) => byte ^ g[at]!));
      return sha256(both, sha256(salt1), sha256(salt2), theirs, ours, sha256(bytes(common))).equals(proof);
    },
  };
}

import { createHmac, randomBytes } from 'node:crypto';

const ALPHABET = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ234567';
const STEP_SECONDS = 30;

/** A new secret of 160 bits, in base32. */
export const newTotpSecret = () => Array.from(randomBytes(32), (byte) => ALPHABET[byte & 31]).join('');

function bytesOf(secret: string): Buffer {
  const bytes: number[] = [];
  let bits = 0;
  let value = 0;
  for (const letter of secret) {
    value = (value << 5) | ALPHABET.indexOf(letter);
    bits += 5;
    if (bits < 8) continue;
    bits -= 8;
    bytes.push((value >> bits) & 255);
    value &= (1 << bits) - 1;
  }
  return Buffer.from(bytes);
}

export const totpStep = (now: number) => Math.floor(now / STEP_SECONDS);

/** The six digits of one 30-second step. */
export function totpCode(secret: string, step: number): string {
  const counter = Buffer.alloc(8);
  counter.writeBigUInt64BE(BigInt(step));
  const digest = createHmac('sha1', bytesOf(secret)).update(counter).digest();
  const value = digest.readUInt32BE((digest.at(-1) ?? 0) & 15) & 0x7fff_ffff;
  return String(value % 1_000_000).padStart(6, '0');
}

/** Returns the time step of a valid code, or null. The neighbouring steps are valid, too, but each code works only once. */
export function totpMatch(secret: string, code: string, now: number, lastStep: number): number | null {
  const current = totpStep(now);
  for (const step of [current, current - 1, current + 1]) if (step > lastStep && totpCode(secret, step) === code) return step;
  return null;
}

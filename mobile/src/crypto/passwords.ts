import { wipe } from './sodium';

/** The normalization that this client applies and records. */
export const PASSWORD_NORMALIZATION_VERSION = 1;

// Soft hyphen, zero-width and direction marks, word joiners, byte-order mark: pasted along, never seen.
const INVISIBLE = /[\u00AD\u200B-\u200F\u202A-\u202E\u2060-\u2064\u2066-\u2069\uFEFF]/g;
const GENERATED = /^[A-Za-z0-9]{4}(?:[\s-]?[A-Za-z0-9]{4}){4}$/;

/** What is hashed for a typed password. A generated one counts the same with hyphens, with spaces or run together. */
export function normalizePassword(password: string, version: number = PASSWORD_NORMALIZATION_VERSION): string {
  if (version === 0) return password;
  const cleaned = password.normalize('NFC').replace(INVISIBLE, '').trim();
  return GENERATED.test(cleaned) ? cleaned.replace(/[\s-]/g, '') : cleaned;
}

/** Without I, O, l, 0 and 1: people read these passwords to each other. */
const ALPHABET = 'ABCDEFGHJKLMNPQRSTUVWXYZabcdefghijkmnopqrstuvwxyz23456789';
const FAIR_BYTES = Math.floor(256 / ALPHABET.length) * ALPHABET.length;

/** 20 random characters in five groups of four. */
export function generateStrongPassword(): string {
  let drawn = '';
  while (drawn.length < 20) {
    const bytes = crypto.getRandomValues(new Uint8Array(20 - drawn.length));
    for (const byte of bytes) if (byte < FAIR_BYTES) drawn += ALPHABET.charAt(byte % ALPHABET.length);
    wipe(bytes);
  }
  return (drawn.match(/.{4}/g) ?? []).join('-');
}

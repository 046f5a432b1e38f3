import { wipe } from './sodium';

/** The version of the password normalization that this client applies and stores with each key. */
export const PASSWORD_NORMALIZATION_VERSION = 1;

// Invisible characters that get pasted with a password: soft hyphens, zero-width and direction marks, word joiners, byte-order marks.
const INVISIBLE = /[\u00AD\u200B-\u200F\u202A-\u202E\u2060-\u2064\u2066-\u2069\uFEFF]/g;
const GENERATED = /^[A-Za-z0-9]{4}(?:[\s-]?[A-Za-z0-9]{4}){4}$/;

/** Returns the form of a password that is hashed. A generated password may be typed with hyphens, with spaces or without either. */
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

const ALPHABET = '0123456789ABCDEFGHJKMNPQRSTVWXYZ';

/** Converts the site's id of a call, a ULID, to the UUID that the system needs. Both are the same 128 bits. */
export function ulidToUuid(ulid: string): string {
  const text = ulid.toUpperCase();
  if (!/^[0-7][0-9A-HJKMNP-TV-Z]{25}$/.test(text)) throw new Error('Not a ULID.');
  let bits = 0n;
  for (const character of text) bits = bits * 32n + BigInt(ALPHABET.indexOf(character));
  return bits
    .toString(16)
    .padStart(32, '0')
    .replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-');
}

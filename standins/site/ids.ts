import { randomBytes } from 'node:crypto';

const ALPHABET = '0123456789abcdefghjkmnpqrstvwxyz';

function digits(value: bigint, length: number): string {
  let text = '';
  for (let left = value; text.length < length; left >>= 5n) text = (ALPHABET[Number(left & 31n)] ?? '') + text;
  return text;
}

function valueOf(text: string): bigint {
  let value = 0n;
  for (const digit of text) value = (value << 5n) | BigInt(ALPHABET.indexOf(digit));
  return value;
}

export const isId = (value: unknown): value is string => typeof value === 'string' && /^[0-7][0-9a-hjkmnp-tv-z]{25}$/.test(value);

/**
 * Creates a generator of ids that always increase, even within a millisecond or after the clock was set back. Clients sort messages by
 * their ids.
 */
export function createIds(last = ''): (milliseconds: number) => string {
  let time = last ? Number(valueOf(last.slice(0, 10))) : -1;
  let random = valueOf(last.slice(10));
  return (milliseconds) => {
    if (milliseconds > time) {
      time = milliseconds;
      // The top bit stays free, so that counting up never overflows.
      random = BigInt(`0x${randomBytes(10).toString('hex')}`) >> 1n;
    } else random++;
    return digits(BigInt(time), 10) + digits(random, 16);
  };
}

import { isId } from './ids';
import { Refusal } from './refusals';
import type { B64, Id } from './state';

/** Checks a value from a client and returns it, or throws a `Refusal`. */
export type Check<T> = (value: unknown) => T;
type Fields = Record<string, Check<unknown>>;
export type Checked<F extends Fields> = { [K in keyof F]: ReturnType<F[K]> };

function must(holds: boolean): asserts holds {
  if (!holds) throw new Refusal('invalid_request');
}

export const text =
  (least = 0, most = Number.POSITIVE_INFINITY): Check<string> =>
  (value) => {
    must(typeof value === 'string');
    // Count characters only if the string can be short enough at all: clients may send megabytes.
    const length = value.length > 4 * most ? value.length : [...value].length;
    must(length >= least && length <= most);
    return value;
  };

/** A title: trimmed, and never empty. */
export const title =
  (most: number): Check<string> =>
  (value) =>
    text(1, most)(typeof value === 'string' ? value.trim() : value);

export const integer =
  (least: number, most = Number.MAX_SAFE_INTEGER): Check<number> =>
  (value) => {
    must(typeof value === 'number' && Number.isInteger(value) && value >= least && value <= most);
    return value;
  };

export const flag: Check<boolean> = (value) => {
  must(typeof value === 'boolean');
  return value;
};

export const oneOf =
  <const T>(...values: T[]): Check<T> =>
  (value) => {
    must(values.includes(value as T));
    return value as T;
  };

export const id: Check<Id> = (value) => {
  must(isId(value));
  return value;
};

/** 32 bytes in URL-safe base64. */
export const token: Check<string> = (value) => {
  must(typeof value === 'string' && /^[\w-]{43}=?$/.test(value));
  return value;
};

/** Parses a positive number in a path or query. Returns 0, which is never an id, for any other text. */
export const numberIn = (digits: string): number => (/^[1-9]\d{0,14}$/.test(digits) ? Number(digits) : 0);

/** A positive number in a query. */
export const positiveInQuery =
  (most?: number): Check<number> =>
  (value) =>
    integer(1, most)(numberIn(String(value)));

/** Standard base64 with padding; the limits count decoded bytes. */
export const base64 =
  (least: number, most = least): Check<B64> =>
  (value) => {
    must(typeof value === 'string' && value.length % 4 === 0 && /^[A-Za-z0-9+/]*={0,2}$/.test(value));
    const length = (value.length / 4) * 3 - (value.endsWith('==') ? 2 : value.endsWith('=') ? 1 : 0);
    must(length >= least && length <= most);
    return value;
  };

export const listOf =
  <T>(check: Check<T>, most = 1000): Check<T[]> =>
  (value) => {
    must(Array.isArray(value) && value.length <= most);
    return value.map(check);
  };

export const optional =
  <T>(check: Check<T>): Check<T | undefined> =>
  (value) =>
    value === undefined ? undefined : check(value);

export const nullable =
  <T>(check: Check<T>): Check<T | null> =>
  (value) =>
    value === null ? null : check(value);

/** An object with these fields. Unknown fields are refused unless `strict` is off, to reveal differences between client and site. */
export const record =
  <F extends Fields>(fields: F, strict = true): Check<Checked<F>> =>
  (value) => {
    must(typeof value === 'object' && value !== null && !Array.isArray(value));
    const given = value as Record<string, unknown>;
    must(!strict || Object.keys(given).every((name) => Object.hasOwn(fields, name)));
    return Object.fromEntries(Object.entries(fields).map(([name, check]) => [name, check(given[name])])) as Checked<F>;
  };

export const wrapFields = {
  wrapped_secret_key: base64(48),
  key_nonce: base64(24),
  key_salt: base64(16),
  key_opslimit: integer(2, 4),
  key_memlimit: integer(67_108_864, 268_435_456),
  key_pwnorm: oneOf(0, 1),
};

export const memberKeys = listOf(record({ user_id: integer(1), epoch: integer(1), sealed_key: base64(80) }));

/** An encrypted payload. The limit leaves room for a text with a preview picture. */
export const sealed = { epoch: integer(0), ciphertext: base64(16, 196_608), nonce: base64(24) };

import { createHmac } from 'node:crypto';
import { beforeAll, expect, it } from 'vitest';
import { deriveKeys } from './envelopes';
import { areSaneKdfParams, hkdfSha256, hmacSha256 } from './key-derivation';
import { generateStrongPassword } from './passwords';
import { sodiumReady } from './sodium';

beforeAll(() => sodiumReady());

it('computes HMAC-SHA-256 for all supported key lengths', async () => {
  const message = new Uint8Array([1, 2, 3]);
  for (const length of [0, 16, 32, 65, 200]) {
    const key = new Uint8Array(length).fill(7);
    expect(Buffer.from(await hmacSha256(key, message))).toEqual(createHmac('sha256', key).update(message).digest());
  }
  for (const length of [33, 64]) await expect(hmacSha256(new Uint8Array(length), message)).rejects.toThrow(RangeError);
});

it('derives up to 255 blocks with HKDF', async () => {
  const nothing = new Uint8Array();
  expect(await hkdfSha256(nothing, nothing, nothing, 8160)).toHaveLength(8160);
  for (const length of [0, 8161, 1.5])
    await expect(hkdfSha256(nothing, nothing, nothing, length)).rejects.toThrow('HKDF output length out of range.');
});

it('refuses derivation parameters outside the limits', async () => {
  const sane = { salt: 'AAAAAAAAAAAAAAAAAAAAAA==', opslimit: 3, memlimit: 67_108_864 };
  const cases: [object, boolean][] = [
    [{}, true],
    [{ pwnorm: 1, opslimit: 4, memlimit: 268_435_456 }, true],
    [{ opslimit: 5 }, false],
    [{ opslimit: 2.5 }, false],
    [{ memlimit: 67_108_863 }, false],
    [{ pwnorm: 2 }, false],
    [{ pwnorm: null }, false],
    [{ salt: 'AAAAAAAAAAAAAAAAAAAA' }, false],
    [{ salt: '?' }, false],
  ];
  for (const [change, expected] of cases) expect([change, areSaneKdfParams({ ...sane, ...change })]).toEqual([change, expected]);
  await expect(deriveKeys(sane, 'AAAA', 'password')).rejects.toThrow('Client key must be exactly 32 bytes.');
});

it('generates passwords without ambiguous characters', () => {
  const drawn = Array.from({ length: 200 }, generateStrongPassword);
  for (const password of drawn) expect(password).toMatch(/^(?:[A-HJ-NP-Za-km-z2-9]{4}-){4}[A-HJ-NP-Za-km-z2-9]{4}$/);
  expect(new Set(drawn.join('').replaceAll('-', '')).size).toBe(57);
});

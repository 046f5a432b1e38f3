import { afterEach, expect, test, vi } from 'vitest';
import { AVATAR_GRADIENTS, gradientFor, initialsOf } from './avatar';
import { avatarLink, MAX_AVATARS, loadAvatar } from './avatar-cache';

afterEach(() => vi.restoreAllMocks());

test('a name always gets the same colours: the hash runs over code points', () => {
  for (const [seed, index] of [
    ['abc', 5],
    [42, 6],
    ['', 2],
    ['Я', 0],
  ] as const)
    expect(gradientFor(seed)).toBe(AVATAR_GRADIENTS[index]);
});

test('initials of any name that a person or chat may have', () => {
  for (const [name, initials] of [
    ['Olena Kovalenko', 'OK'],
    ['  андрій ', 'А'],
    ['Design (Kyiv) team', 'DK'],
    ['👩‍💻 Developers', 'D'],
    ['👩‍💻', '👩‍💻'],
    ['?', '?'],
    ['', ''],
  ] as const)
    expect(initialsOf(name)).toBe(initials);
});

test('avatars are requested once for all views, retried after a failure, and the least recently shown is dropped', async () => {
  const asked: string[] = [];
  const revoked: string[] = [];
  let fails = true;
  vi.spyOn(URL, 'createObjectURL').mockImplementation(() => `blob:${asked.at(-1)}`);
  vi.spyOn(URL, 'revokeObjectURL').mockImplementation((link) => void revoked.push(link));
  const api = {
    download: async (path: string) => {
      asked.push(path);
      if (fails) throw new Error('no network');
      return new Uint8Array(1);
    },
  };
  await Promise.all([loadAvatar(api, 0), loadAvatar(api, '0')]);
  expect([asked, avatarLink(0)]).toEqual([['/avatars/0'], '']);
  fails = false;
  for (let id = 0; id < MAX_AVATARS; id++) await loadAvatar(api, id);
  expect(asked).toHaveLength(MAX_AVATARS + 1);
  await loadAvatar(api, 0);
  await loadAvatar(api, 'one more');
  expect([avatarLink(0), avatarLink(1), revoked]).toEqual(['blob:/avatars/0', '', ['blob:/avatars/1']]);
});

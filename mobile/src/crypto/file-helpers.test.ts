import { expect, it } from 'vitest';
import { insideFolder, photoName, safeThumb, truncateUtf8 } from './file-names';
import { WipeEpoch, shareDecrypted } from './wipe-epoch';

it('names photos, shortens names, and recognizes files inside a folder', () => {
  const names: [string | null, string, string][] = [
    ['IMG.1.HEIC', 'image/jpeg', 'IMG.1.jpg'],
    ['a.heif', 'image/png', 'a.heif'],
    ['heic', 'image/jpeg', 'heic'],
    [null, 'image/webp', 'photo-5.webp'],
    ['', 'image/tiff', 'photo-5.jpg'],
  ];
  for (const [name, type, expected] of names) expect(photoName(name, type, 5)).toBe(expected);
  const places: [string, string, boolean][] = [
    ['file:///o/a.txt', 'file:///o', true],
    ['file:///o/', 'file:///o/', false],
    ['file:///other/a', 'file:///o', false],
    ['file:///o/%2E%2E/a', 'file:///o', false],
    ['file:///o/a%2F..%2Fb', 'file:///o', false],
    ['file:///o/%ZZ', 'file:///o', false],
    ['file:///o/..a', 'file:///o', true],
  ];
  for (const [uri, folder, expected] of places) expect([uri, insideFolder(uri, folder)]).toEqual([uri, expected]);
  expect([truncateUtf8('a👋b', 4), truncateUtf8('a👋b', 5), truncateUtf8('', 5)]).toEqual(['a', 'a👋', '']);
  expect([safeThumb('data:image/jpeg;base64,x'), safeThumb('data:image/svg+xml,x'), safeThumb(5)]).toEqual([
    'data:image/jpeg;base64,x',
    null,
    null,
  ]);
});

it('deletes a decrypted file that was written during a wipe', async () => {
  const epoch = new WipeEpoch();
  const undone: string[] = [];
  const save = (during: () => void) =>
    epoch
      .guard(
        epoch.current(),
        async () => (during(), 'file'),
        (made) => undone.push(made),
      )
      .catch((failure: Error) => failure.message);
  expect([await save(() => {}), await save(() => epoch.bump()), undone]).toEqual(['file', 'The decrypted files were wiped.', ['file']]);
  await expect(
    epoch.guard(
      0,
      () => Promise.reject(new Error('must not run')),
      () => {},
    ),
  ).rejects.toThrow('The decrypted files were wiped.');
});

it('deletes a shared file in every case', async () => {
  const calls: string[] = [];
  const files = (fails: boolean) => ({
    share: async (uri: string, type: string) => {
      calls.push(`share ${uri} ${type}`);
      if (fails) throw new Error('disk full');
    },
    discard: async (uri: string) => void calls.push(`discard ${uri}`),
  });
  await shareDecrypted(files(false), () => true, 'a', 'text/plain');
  await shareDecrypted(files(false), () => false, 'b', 'text/plain');
  await expect(shareDecrypted(files(true), () => true, 'c', 'text/plain')).rejects.toThrow('disk full');
  expect(calls).toEqual(['share a text/plain', 'discard a', 'discard b', 'share c text/plain', 'discard c']);
});

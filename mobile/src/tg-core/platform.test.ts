import { expect, test } from 'vitest';
import type { DesktopBridge } from '../desktop/bridge';
import { desktopTgPlatform } from './platform';

const config = { apiId: 1, apiHash: 'a', databaseRoot: '/t', version: '1' };
const shellWith = (part: object) => ({ platform: 'darwin', version: '1.2', packaged: true, ...part }) as unknown as DesktopBridge;

test('a failed read is an error, and only a missing value reads as null', async () => {
  const answers: Record<string, () => unknown> = {
    kept: () => ({ value: 'v', refused: false }),
    none: () => ({ value: null, refused: false }),
    refused: () => ({ value: null, refused: true }),
    foreign: () => null,
    locked: () => Promise.reject(new Error('locked')),
  };
  const { secret, plain } = desktopTgPlatform(
    config,
    shellWith({ store: { get: async (_scope: string, key: string) => answers[key]!() } }),
  );
  for (const store of [secret, plain]) {
    expect([await store.get('kept'), await store.get('none')]).toEqual(['v', null]);
    for (const key of ['refused', 'foreign', 'locked']) await expect(store.get(key)).rejects.toThrow();
  }
});

test('folders are listed by name, and new keys have the format that TDLib requires', async () => {
  const files = {
    list: async (path: string) => (path === '/t' ? ['12', 'notes.txt', 'C:\\t\\34'] : Promise.reject(new Error('outside'))),
    stat: async (path: string) => (path.endsWith('.txt') ? { size: 1, directory: false } : { size: 0, directory: true }),
  };
  const platform = desktopTgPlatform(config, shellWith({ files }));
  expect([await platform.listDirectories('/t'), await platform.listDirectories('/x')]).toEqual([['12', '34'], []]);
  expect([platform.randomKey(), platform.randomId()]).toEqual([
    expect.stringMatching(/^[\w+/]{43}=$/),
    expect.stringMatching(/^[\da-f]{16}$/),
  ]);
  expect(platform).toMatchObject({ deviceModel: 'Mac', systemVersion: 'macOS', applicationVersion: 'Tessarine 1.2', release: true });
});

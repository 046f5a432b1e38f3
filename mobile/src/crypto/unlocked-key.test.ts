import { beforeAll, expect, it } from 'vitest';
import { sodiumReady } from './sodium';
import { forgetUnlockedKey, loadUnlockedKey, memoryKeyStore, setKeyStore, storeUnlockedKey, touchUnlockedKey } from './unlocked-key';

beforeAll(() => sodiumReady());

const key = { userId: 7, publicKey: new Uint8Array(32).fill(1), secretKey: new Uint8Array(32).fill(2) };

it('keeps the key for its user until it has been idle for too long', () => {
  const store = memoryKeyStore();
  setKeyStore(store, { idleMs: 1000 });
  const after = (change: () => void, userId: number, now: number) => {
    storeUnlockedKey(key, 5000);
    change();
    return [loadUnlockedKey(userId, now), store.get() !== null];
  };
  const nothing = () => {};
  const cases: [string, () => void, number, number, unknown[]][] = [
    ['idle to the last moment', nothing, 7, 6000, [key, true]],
    ['idle for too long', nothing, 7, 6001, [null, false]],
    ['used meanwhile', () => touchUnlockedKey(5900), 7, 6900, [key, true]],
    ['another user', nothing, 8, 5000, [null, false]],
    ['forgotten', forgetUnlockedKey, 7, 5000, [null, false]],
    ['damaged', () => store.set('{'), 7, 5000, [null, false]],
    ['damaged before a touch', () => (store.set('null'), touchUnlockedKey(5000)), 7, 5000, [null, false]],
    ['without a time', () => store.set(store.get()!.replace('5000', '"x"')), 7, 5000, [null, false]],
  ];
  for (const [name, change, userId, now, expected] of cases) expect([name, ...after(change, userId, now)]).toEqual([name, ...expected]);
});

it('returns copies', () => {
  storeUnlockedKey(key);
  loadUnlockedKey(7)!.secretKey.fill(0);
  expect(loadUnlockedKey(7)).toEqual(key);
});

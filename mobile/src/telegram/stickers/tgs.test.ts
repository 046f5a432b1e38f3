import { gzipSync } from 'node:zlib';
import { expect, test, vi } from 'vitest';
import { Animations } from './animations';
import { type Lottie, MAX_TGS_PACKED_BYTES, tgsToLottie, timeOf, withoutExpressions } from './tgs';

const bytes = (packed: Uint8Array) => new Uint8Array(packed);
const pack = (text: string) => bytes(gzipSync(text));
const START = '{"v":"5","layers":[],"pad":"';
const lottieOf = (size: number) => START + ' '.repeat(size - START.length - 2) + '"}';

test('a sticker within the size limits is unpacked, and any other file fails with its reason', async () => {
  const reasonOf = (packed: Uint8Array<ArrayBuffer>) =>
    tgsToLottie(packed).then(
      () => 'plays',
      (failure: Error) => failure.message.replace('Not a usable TGS sticker: ', ''),
    );
  const cases: [Uint8Array<ArrayBuffer>, string][] = [
    [pack(lottieOf(1024 * 1024)), 'plays'],
    [pack(lottieOf(1024 * 1024 + 1)), 'too large'],
    // A small file that unpacks to several megabytes.
    [pack(' '.repeat(4 * 1024 * 1024)).subarray(0, MAX_TGS_PACKED_BYTES), 'too large'],
    [new Uint8Array(MAX_TGS_PACKED_BYTES + 1), 'too large'],
    [new Uint8Array(MAX_TGS_PACKED_BYTES), 'not gzip'],
    [pack(lottieOf(1000)).subarray(0, 40), 'not gzip'],
    [new Uint8Array(), 'not JSON'],
    [pack('{'), 'not JSON'],
    [pack('[]'), 'not Lottie'],
    [pack('null'), 'not Lottie'],
    [pack('{"v":5,"layers":[]}'), 'not Lottie'],
    [pack('{"v":"5","layers":{}}'), 'not Lottie'],
  ];
  for (const [packed, reason] of cases) expect(await reasonOf(packed)).toBe(reason);
});

test('the page can continue after each sticker that is parsed', async () => {
  const parsing = vi.spyOn(JSON, 'parse');
  let most = 0;
  let isOver = false;
  const all = Promise.allSettled([lottieOf(99), '{', lottieOf(99), lottieOf(99)].map((text) => tgsToLottie(pack(text))));
  void all.then(() => (isOver = true));
  for (let before = 0; !isOver; before = parsing.mock.calls.length) {
    await new Promise(setImmediate);
    most = Math.max(most, parsing.mock.calls.length - before);
  }
  parsing.mockRestore();
  expect([most, (await all).map(({ status }) => status)]).toEqual([1, ['fulfilled', 'rejected', 'fulfilled', 'fulfilled']]);
});

test('expressions are removed from an animation, but not its easing curves', () => {
  const source = { v: '5', layers: [{ ks: { x: 'var $bm_rt = 1', k: [{ i: { x: [0.8], y: 1 }, o: { x: 0.2 } }] } }] };
  expect(withoutExpressions(source)).toEqual({ v: '5', layers: [{ ks: { k: [{ i: { x: [0.8], y: 1 }, o: { x: 0.2 } }] } }] });
  expect(source.layers[0]!.ks.x).toBe('var $bm_rt = 1');
  let deep: unknown = 1;
  for (let level = 0; level < 10_000; level++) deep = { deep };
  expect(JSON.stringify(withoutExpressions(deep)).match(/deep/g)).toHaveLength(64);
});

test('the frame count and frame rate of an animation are limited, and invalid values are replaced', () => {
  const cases: [object, number, number][] = [
    [{ ip: 10, op: 70, fr: 30 }, 60, 30],
    [{}, 1, 60],
    // An object that can't be converted to a number.
    [{ ip: { valueOf: 1, toString: 1 }, op: '9', fr: [] }, 1, 60],
    [{ ip: Infinity, op: Infinity, fr: 60 }, 1, 60],
    // Limited: the player multiplies the rate by a time, which could give Infinity.
    [{ op: Infinity, fr: 1e308 }, 1e6, 1e6],
    [{ op: 60, fr: -60 }, 60, 0],
  ];
  for (const [times, frames, rate] of cases) expect(timeOf({ v: '5', layers: [], ...times })).toEqual({ frames, rate });
});

test('the last 16 animations are cached, and a failed read is retried', async () => {
  const read: string[] = [];
  let broken = true;
  const animations = new Animations(async (path) => {
    read.push(path);
    if (path === 'broken' && broken) throw new Error('no');
    return { v: path, layers: [] } satisfies Lottie;
  });
  await expect(animations.get('broken')).rejects.toThrow('no');
  broken = false;
  await animations.get('broken');
  expect(read.splice(0)).toEqual(['broken', 'broken']);

  for (let at = 0; at < 15; at++) await animations.get(`${at}`);
  await animations.get('broken');
  await animations.get('new');
  expect([animations.peek('broken')?.v, animations.peek('0')]).toEqual(['broken', null]);
  await Promise.all([animations.get('0'), animations.get('0')]);
  expect(read.slice(-2)).toEqual(['new', '0']);
});

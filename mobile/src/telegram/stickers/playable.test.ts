import { expect, test } from 'vitest';
import { playable } from './playable';
import type { Lottie } from './tgs';

const still = (k: unknown) => ({ a: 0, k });
const place = { ks: { p: still([0, 0]) }, ip: 0, op: 60, st: 0 };
const drawing = (shapes: unknown[], more = {}) => ({ ty: 4, ...place, shapes, ...more });
const comp = (refId: string, more = {}) => ({ ty: 0, ...place, refId, ...more });
const [outline, paint] = [{ ty: 'el' }, { ty: 'fl', c: still([1, 0, 0, 1]) }];
const group = (...it: unknown[]) => ({ ty: 'gr', it: [...it, { ty: 'tr' }] });
const times = <T>(count: number, item: T): T[] => Array.from({ length: count }, () => item);
const animation = (layers: unknown[], assets: unknown[] = []) => ({ v: '5.5.2', fr: 60, ip: 0, op: 60, w: 512, h: 512, layers, assets });

test('the player gets an ordinary animation whole, and of any other only what is drawn', () => {
  const gradient = { ty: 'gf', t: 1, g: { p: 2, k: still([0, 1, 0, 0, 1, 0, 0, 1]) } };
  const mask = { mode: 'a', inv: false, cl: true, pt: still({ c: true, v: [[0, 0]], i: [[0, 0]], o: [[0, 0]] }) };
  const whole = animation(
    [comp('walk', { ind: 1, parent: 2, hasMask: true, masksProperties: [mask] }), { ty: 3, ind: 2, ...place }, comp('walk', { td: 1 })],
    [
      { id: 'walk', layers: [drawing([group(outline, { ty: 'sr', pt: still(5) }, { ty: 'tm' }, gradient)], { tt: 1 }), comp('foot')] },
    ].concat({ id: 'foot', layers: [drawing([group(group(outline), { ty: 'st' }, paint)])] }),
  );
  expect(playable(whole)).toEqual(whole);

  const tricks = {
    ...animation(
      [
        drawing([group(outline, { ty: 'rp', c: still(300_000) }), { ty: 'zz' }, { ty: 'op' }, { ty: 'sr', pt: still(1e9) }], {
          ln: 'root',
        }),
        { ...comp('foot'), completed: true, layers: times(3, drawing([outline])) },
      ],
      [
        { id: 'foot', layers: [drawing([{ ...outline, cl: 'cover' }])], xt: 1 },
        { id: 'seen', p: 'https://evil.example/seen.png', e: 1 },
      ],
    ),
    fonts: { list: [{ fFamily: 'a;} * { color: red' }] },
    chars: [{}],
    segments: [{ time: 1 }],
  };
  expect(playable(tricks)).toEqual(animation([drawing([group(outline)]), comp('foot')], [{ id: 'foot', layers: [drawing([outline])] }]));
});

test('nothing in an animation can pass for the length of a list, or for members that were not checked', () => {
  const source = `{"v":"5","layers":[{"ty":0,"refId":"a","ks":{"p":{"k":{"0":1,"length":300000000}}},"masksProperties":{"length":" "},
    "__proto__":{"completed":true,"layers":[{"ty":4}]}}],"assets":[{"id":"a","layers":[{"ty":4,"shapes":[{"ty":"sh","ks":{"k":{"v":[],"_length":100000000}}}]}]}]}`;
  const { layers, assets } = playable(JSON.parse(source)) as { layers: [{ layers?: unknown; completed?: unknown }]; assets: unknown };
  expect([layers[0].layers, layers[0].completed]).toEqual([undefined, undefined]);
  expect({ layers, assets }).toEqual({
    layers: [{ ty: 0, refId: 'a', ks: { p: { k: { 0: 1 } } }, masksProperties: {} }],
    assets: [{ id: 'a', layers: [{ ty: 4, shapes: [{ ty: 'sh', ks: { k: { v: [] } } }] }] }],
  });
});

test('what would keep the page busy is refused, however few bytes it has', () => {
  const tenfold = (level: number) => ({ id: `${level}`, layers: times(10, comp(`${level + 1}`)) });
  const long = drawing([{ ty: 'sh', ks: still('0'.repeat(500_000)) }]);
  const cutOut = (level: number) => ({
    id: `${level}`,
    layers: [comp(`${level + 1}`, { ind: 9 }), ...[1, 2, 3].map((tt) => drawing([outline], { tt, tp: 9 }))],
  });
  const points = times(4000, [0, 0]);
  const path = { ty: 'sh', ks: still({ c: true, v: points, i: points, o: points }) };
  const cases: Record<string, Lottie> = {
    'layers cut out by compositions of such layers': animation(
      [comp('0')],
      [...times(14, 0).map((_, at) => cutOut(at)), { id: '14', layers: [] }],
    ),
    'layers cut out by one another': animation(times(200, drawing([], { tt: 1 }))),
    'a long outline measured again and again': animation([drawing([path, { ty: 'tm' }, { ty: 'tm' }, { ty: 'rd' }])]),
    'a moving outline measured again and again': animation([
      drawing([{ ...path, ks: { a: 1, k: [{ s: [path.ks.k] }] } }, { ty: 'tm' }, { ty: 'tm' }, { ty: 'rd' }]),
    ]),
    'a composition in itself': animation([comp('a')], [{ id: 'a', layers: [comp('a')] }]),
    'compositions in compositions': animation([comp('0')], [0, 1, 2, 3].map(tenfold).concat({ id: '4', layers: [] })),
    'a long drawing again and again': animation(times(10, comp('a')), [{ id: 'a', layers: [long] }]),
    'too many shapes': animation([drawing(times(10_000, outline))]),
    'outlines painted again and again': animation([drawing([group(...times(900, outline)), ...times(12, paint)])]),
    'one outline with many paints': animation([drawing([outline, ...times(17, paint)])]),
    'a layer that hangs on itself': animation([drawing([], { ind: 1, parent: 1 })]),
    'layers that hang on many': animation([1, 2, 3, 4, 5, 6].flatMap((ind) => times(10, drawing([], { ind, parent: ind + 1 })))),
    'layers that are looked for among thousands': animation(times(3000, drawing([], { parent: 1 }))),
    'no layer': animation([null]),
    'no shapes': animation([{ ty: 4, shapes: { length: 1e9 } }]),
  };
  const played = Object.keys(cases).filter((name) => {
    try {
      return playable(cases[name]!);
    } catch {
      return false;
    }
  });
  expect(played).toEqual([]);
  expect(() => playable(animation(times(9, drawing(times(1000, outline)))))).not.toThrow();
  expect(() => playable(animation([drawing([path, { ty: 'tm' }], { ind: 1 }), drawing([outline], { tt: 2, tp: 1 })]))).not.toThrow();
});

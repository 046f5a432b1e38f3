// Animated stickers, defined as simple shapes.
import { gzipSync } from 'node:zlib';

type Shape =
  | readonly [kind: 'ellipse', colour: string, x: number, y: number, width: number, height: number]
  | readonly [kind: 'box', colour: string, x: number, y: number, width: number, height: number, round: number]
  /** `points` has the form "x y, x y". With `smooth` they are joined by a curve. */
  | readonly [kind: 'path', colour: string, points: string, smooth?: number]
  | readonly [kind: 'line', colour: string, points: string, width: number, smooth?: number];

type Motion = 'hop' | 'turn' | 'beat' | 'sway' | 'rain' | 'still';
interface Layer {
  motion: Motion;
  /** The centre of rotation and scaling. */
  around?: readonly [number, number];
  shapes: readonly Shape[];
}
export interface Drawing {
  name: string;
  emoji: string;
  /** The first layer lies on top. */
  layers: readonly Layer[];
}

const FRAMES = 120;
const channels = (colour: string) => [...[1, 3, 5].map((at) => Number.parseInt(colour.slice(at, at + 2), 16) / 255), 1];
const still = (k: unknown) => ({ a: 0, k });
const ease = { i: { x: [0.5], y: [1] }, o: { x: [0.5], y: [0] } };
/** Animates through the values in even steps. */
const moving = (...values: readonly (readonly number[])[]) => ({
  a: 1,
  k: values.map((s, at) => ({ t: Math.round((at * FRAMES) / (values.length - 1)), s, ...(at < values.length - 1 && ease) })),
});

function curve(text: string, smooth: number, closed: boolean) {
  const points = text.split(', ').map((point) => point.split(' ').map(Number) as [number, number]);
  const tangent = (at: number) => {
    const [before, after] = [points.at(at - 1)!, points[(at + 1) % points.length]!];
    const isEnd = !closed && (at === 0 || at === points.length - 1);
    return isEnd ? [0, 0] : [(after[0] - before[0]) * smooth, (after[1] - before[1]) * smooth];
  };
  const o = points.map((_, at) => tangent(at));
  return still({ c: closed, v: points, o, i: o.map(([x = 0, y = 0]) => [-x, -y]) });
}

const GROUP_PLACE = { ty: 'tr', p: still([0, 0]), a: still([0, 0]), s: still([100, 100]), r: still(0), o: still(100) };

function drawShape(shape: Shape) {
  const [kind, colour] = shape;
  const fill = { ty: 'fl', c: still(channels(colour)), o: still(100), r: 1 };
  const group = (...it: object[]) => ({ ty: 'gr', it: [...it, GROUP_PLACE] });
  if (kind === 'ellipse') return group({ ty: 'el', d: 1, p: still([shape[2], shape[3]]), s: still([shape[4], shape[5]]) }, fill);
  if (kind === 'box')
    return group(
      { ty: 'rc', d: 1, p: still([shape[2] + shape[4] / 2, shape[3] + shape[5] / 2]), s: still([shape[4], shape[5]]), r: still(shape[6]) },
      fill,
    );
  if (kind === 'path') return group({ ty: 'sh', d: 1, ks: curve(shape[2], shape[3] ?? 0, true) }, fill);
  const stroke = { ty: 'st', c: still(channels(colour)), o: still(100), w: still(shape[3]), lc: 2, lj: 2 };
  return group({ ty: 'sh', d: 1, ks: curve(shape[2], shape[4] ?? 0, false) }, stroke);
}

function place({ motion, around: [x, y] = [256, 256] }: Layer) {
  const at = (dx: number, dy: number) => [x + dx, y + dy, 0];
  return {
    o: motion === 'rain' ? moving([0], [100], [100], [0]) : still(100),
    r: motion === 'turn' ? moving([0], [45], [90]) : motion === 'sway' ? moving([-9], [9], [-9]) : still(0),
    p:
      motion === 'hop'
        ? moving(at(0, 0), at(0, -56), at(0, 0), at(0, -24), at(0, 0))
        : motion === 'rain'
          ? moving(at(0, -20), at(-24, 90))
          : still(at(0, 0)),
    a: still([x, y, 0]),
    s:
      motion === 'beat'
        ? moving([100, 100, 100], [116, 116, 100], [98, 98, 100], [112, 112, 100], [100, 100, 100])
        : motion === 'hop'
          ? moving([106, 92, 100], [98, 104, 100], [106, 92, 100], [99, 102, 100], [106, 92, 100])
          : still([100, 100, 100]),
  };
}

/** Creates an animated sticker: a compressed Lottie animation of two seconds. */
export function lottieFile({ name, layers }: Drawing): Buffer {
  const made = layers.map((layer, at) => ({
    ty: 4,
    ind: at + 1,
    sr: 1,
    ks: place(layer),
    ao: 0,
    // Lottie draws the first shape on top, but here the last one has to be.
    shapes: layer.shapes.toReversed().map(drawShape),
    ip: 0,
    op: FRAMES,
    st: 0,
    bm: 0,
  }));
  const all = { tgs: 1, v: '5.5.2', fr: 60, ip: 0, op: FRAMES, w: 512, h: 512, nm: name, ddd: 0, assets: [], layers: made };
  return gzipSync(JSON.stringify(all));
}

const [INK, CREAM, RED, GOLD] = ['#2b2430', '#fff7e8', '#d9583c', '#f2c14e'];

/** A round yellow face. `shapes` are its eyes, mouth and so on. */
const face = (name: string, emoji: string, motion: Motion, ...shapes: Shape[]): Drawing => ({
  name,
  emoji,
  layers: [
    { motion, around: [256, 440], shapes: [['ellipse', '#e0a32e', 256, 262, 388, 388], ['ellipse', GOLD, 256, 254, 372, 372], ...shapes] },
  ],
});
const eyes: readonly Shape[] = [
  ['ellipse', INK, 190, 216, 38, 54],
  ['ellipse', INK, 322, 216, 38, 54],
];
const smile = (depth: number): Shape => ['line', INK, `168 306, 256 ${306 + depth}, 344 306`, 20, 0.28];

/** The stickers of this demo. Within a layer, later shapes lie above earlier ones. */
export const DRAWINGS: readonly Drawing[] = [
  {
    name: 'cup',
    emoji: '☕',
    layers: [
      {
        motion: 'hop',
        around: [256, 440],
        shapes: [
          ['line', '#3d6db0', '352 262, 424 270, 420 352, 330 372', 30, 0.3],
          ['path', '#3d6db0', '108 220, 372 220, 352 392, 296 440, 184 440, 128 392', 0.06],
          ['ellipse', '#2f568d', 240, 222, 268, 56],
          ['ellipse', '#7a4322', 240, 224, 236, 40],
          ['ellipse', CREAM, 196, 316, 24, 30],
          ['ellipse', CREAM, 284, 316, 24, 30],
          ['line', CREAM, '204 360, 240 380, 276 360', 13, 0.28],
        ],
      },
      {
        motion: 'sway',
        around: [240, 200],
        shapes: [
          ['line', '#c9d6e2', '196 176, 212 140, 190 108, 204 70', 16, 0.25],
          ['line', '#c9d6e2', '276 176, 292 140, 270 108, 284 70', 16, 0.25],
        ],
      },
    ],
  },
  {
    name: 'sun',
    emoji: '☀️',
    layers: [
      {
        motion: 'still',
        shapes: [
          ['ellipse', GOLD, 256, 256, 236, 236],
          ['ellipse', INK, 216, 240, 22, 30],
          ['ellipse', INK, 296, 240, 22, 30],
          ['line', INK, '208 288, 256 316, 304 288', 14, 0.28],
        ],
      },
      {
        motion: 'turn',
        shapes: Array.from({ length: 8 }, (_, at): Shape => {
          const [x, y] = [Math.cos((at * Math.PI) / 4), Math.sin((at * Math.PI) / 4)];
          return ['line', '#ee9f27', `${256 + x * 158} ${256 + y * 158}, ${256 + x * 214} ${256 + y * 214}`, 30];
        }),
      },
    ],
  },
  {
    name: 'heart',
    emoji: '❤️',
    layers: [
      {
        motion: 'beat',
        shapes: [
          ['path', '#e0334c', '256 176, 336 108, 428 180, 392 312, 256 428, 120 312, 84 180, 176 108', 0.17],
          ['ellipse', '#f2798a', 166, 184, 54, 40],
        ],
      },
    ],
  },
  {
    name: 'rain',
    emoji: '🌧',
    layers: [
      {
        motion: 'sway',
        around: [256, 100],
        shapes: [
          ['ellipse', '#93a7b8', 256, 190, 300, 130],
          ['ellipse', '#a9bbca', 200, 160, 170, 150],
          ['ellipse', '#b7c8d5', 306, 150, 190, 170],
          ['ellipse', INK, 226, 186, 18, 26],
          ['ellipse', INK, 292, 186, 18, 26],
        ],
      },
      {
        motion: 'rain',
        shapes: [150, 230, 310, 380].map((x, at): Shape => [
          'line',
          '#4a90c9',
          `${x} ${270 + (at % 2) * 36}, ${x - 12} ${318 + (at % 2) * 36}`,
          16,
        ]),
      },
    ],
  },
  {
    name: 'boot',
    emoji: '🥾',
    layers: [
      {
        motion: 'hop',
        around: [256, 430],
        shapes: [
          ['path', '#8a5a34', '160 90, 292 90, 296 262, 408 308, 428 396, 148 396', 0.05],
          ['box', '#3b2a20', 136, 386, 304, 44, 16],
          ['line', CREAM, '210 150, 290 172', 14],
          ['line', CREAM, '210 200, 290 222', 14],
          ['line', CREAM, '214 250, 300 276', 14],
          ['box', RED, 150, 70, 152, 34, 17],
        ],
      },
    ],
  },
  {
    name: 'cairn',
    emoji: '⛰️',
    layers: [
      {
        motion: 'sway',
        around: [262, 190],
        shapes: [
          ['line', INK, '262 190, 262 60', 12],
          ['path', RED, '262 62, 362 88, 262 124', 0],
        ],
      },
      {
        motion: 'still',
        shapes: [
          ['path', '#6f9470', '30 440, 180 250, 262 190, 350 260, 482 440', 0.04],
          ['path', '#8fb08a', '30 440, 130 330, 240 440', 0.05],
          ['ellipse', '#a9a49b', 262, 238, 96, 46],
          ['ellipse', '#c4beb3', 262, 208, 62, 34],
        ],
      },
    ],
  },
  face(
    'laugh',
    '😂',
    'sway',
    ['line', INK, '156 222, 190 196, 224 222', 18, 0.28],
    ['line', INK, '288 222, 322 196, 356 222', 18, 0.28],
    ['path', INK, '156 284, 356 284, 310 372, 202 372', 0.12],
    ['ellipse', '#4a90c9', 128, 270, 34, 52],
    ['ellipse', '#4a90c9', 384, 270, 34, 52],
  ),
  face('happy', '😊', 'sway', ...eyes, smile(62), ['ellipse', '#ee8d6a', 142, 288, 54, 34], ['ellipse', '#ee8d6a', 370, 288, 54, 34]),
  face('sad', '😢', 'sway', ...eyes, smile(-48), ['ellipse', '#4a90c9', 180, 290, 30, 52]),
  face('wow', '😮', 'beat', ...eyes, ['ellipse', INK, 256, 334, 76, 96]),
  {
    name: 'thumb',
    emoji: '👍',
    layers: [
      {
        motion: 'sway',
        around: [256, 440],
        shapes: [
          ['path', '#e0a32e', '196 244, 246 96, 304 108, 290 214, 410 214, 420 300, 380 416, 196 416', 0.08],
          ['path', GOLD, '206 250, 254 110, 290 118, 276 228, 396 228, 404 300, 368 402, 206 402', 0.08],
          ['box', '#3d6db0', 92, 234, 108, 196, 22],
        ],
      },
    ],
  },
  {
    name: 'party',
    emoji: '🎉',
    layers: [
      {
        motion: 'beat',
        around: [170, 380],
        shapes: [
          ['path', GOLD, '84 436, 176 214, 302 340', 0.03],
          ['line', RED, '122 346, 176 400', 18],
          ['line', RED, '152 274, 246 366', 18],
        ],
      },
      {
        motion: 'hop',
        shapes: [
          ['ellipse', RED, 320, 130, 30, 30],
          ['ellipse', '#3d6db0', 400, 210, 26, 26],
          ['ellipse', '#5d9b45', 250, 90, 24, 24],
          ['line', '#c3679f', '300 250, 350 210, 370 260, 430 240', 14, 0.28],
          ['line', '#3d6db0', '230 190, 260 150, 220 130', 14, 0.28],
        ],
      },
    ],
  },
];

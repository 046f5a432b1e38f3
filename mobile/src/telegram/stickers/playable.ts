import { type Lottie, TgsError, withoutExpressions } from './tgs';

// A stranger's few bytes could keep the page busy for minutes. The limits are for what the player makes of them.
export const MOST_PARTS = 10_000;
const MOST_TEXT = 4 * 1024 * 1024;
const MOST_PAINTS = 16;
const MOST_POINTS = 100;
const DEEPEST = 64;
/** In one composition: each may be looked for among all the others. */
const MOST_LAYERS = 1000;

interface Shape {
  ty?: unknown;
  it?: Shape[];
  pt?: { k?: unknown };
  ks?: { k: Path | { s: Path[] }[] };
}
interface Path {
  v: unknown[];
  i: unknown[];
}
interface Layer {
  ty?: unknown;
  ind?: unknown;
  parent?: unknown;
  tt?: unknown;
  tp?: unknown;
  refId?: unknown;
  shapes?: Shape[];
  masksProperties?: unknown[];
  layers?: unknown;
  completed?: unknown;
}
interface Composition {
  id?: unknown;
  layers?: Layer[];
}

const OUTLINES = new Set<unknown>(['sh', 'el', 'rc', 'sr']);
/** These draw as much as a number says: repeaters, which Telegram forbids in stickers, zigzags and offset paths. */
const ENDLESS = new Set<unknown>(['rp', 'zz', 'op']);
/** These measure every point of the outlines beside them anew for each picture. */
const MEASURING = new Set<unknown>(['tm', 'rd']);
/** As the player counts them. */
const pointsOf = ({ ty, ks }: Shape) => (ty !== 'sh' ? 4 : Array.isArray(ks!.k) ? ks!.k[0]!.s[0]!.i.length : ks!.k.v.length);
const isBounded = ({ ty, pt }: Shape) => !ENDLESS.has(ty) && (ty !== 'sr' || (typeof pt?.k === 'number' && pt.k <= MOST_POINTS));

/**
 * A copy that the player may be given: drawings and nothing else, for it would fetch pictures from any address and write
 * the names of fonts into a style of the page. Throws when there is too much to draw, or when it isn't an animation.
 */
export function playable(source: Lottie): object {
  const { v, fr, ip, op, w, h, layers, assets = [] } = withoutExpressions(source) as Record<string, unknown> & { assets?: Composition[] };
  const compositions = assets.flatMap(({ id, layers: inner }) => (Array.isArray(inner) ? { id, layers: inner } : []));
  // The first of a name counts.
  const named = new Map(compositions.toReversed().map((one) => [one.id, one.layers]));
  let parts = 0;
  let text = 0;
  const add = (more: number) => {
    parts += more;
    if (parts > MOST_PARTS) throw new TgsError('too large');
  };

  function checkShapes(shapes: Shape[], paintsAbove: number, measuresAbove: number): Shape[] {
    const kept = shapes.filter(isBounded);
    // What isn't an outline itself changes or paints every outline beside it, those in groups too.
    const paints = paintsAbove + kept.filter(({ ty }) => !OUTLINES.has(ty) && ty !== 'gr' && ty !== 'tr').length;
    if (paints > MOST_PAINTS) throw new TgsError('too large');
    const measures = measuresAbove + kept.filter(({ ty }) => MEASURING.has(ty)).length;
    for (const shape of kept) {
      add(OUTLINES.has(shape.ty) ? Math.max(1, paints) : 1);
      if (measures > 0 && OUTLINES.has(shape.ty)) add(measures * pointsOf(shape));
      if (shape.ty === 'gr') shape.it = checkShapes(shape.it!, paints, measures);
    }
    return kept;
  }

  function checkLayers(among: Layer[], depth: number): void {
    if (depth > DEEPEST || among.length > MOST_LAYERS) throw new TgsError('too large');
    // The player takes "01" for 1 as well.
    for (const layer of among) for (const name of ['ind', 'parent'] as const) if (typeof layer[name] !== 'number') delete layer[name];
    // As the player looks for them: several layers may answer to one number.
    const climb = (parent: unknown) => {
      for (const layer of parent === undefined ? [] : among)
        if (layer.ind === parent) {
          add(1);
          climb(layer.parent);
        }
    };
    const check = (layer: Layer, at: number): void => {
      add(1 + (layer.masksProperties?.length ?? 0));
      climb(layer.parent);
      // The player would take them in place of the composition's.
      delete layer.layers;
      delete layer.completed;
      if (layer.ty === 4) layer.shapes = checkShapes(layer.shapes!, 0, 0);
      // What another layer is cut out by is drawn once more for it.
      const cutter = 'tp' in layer ? among.findIndex(({ ind }) => ind === layer.tp) : at - 1;
      if (layer.tt && among[cutter]) check(among[cutter], cutter);
      if (layer.ty !== 0) return;
      const inner = named.get(layer.refId)!;
      text += JSON.stringify(inner).length;
      if (text > MOST_TEXT) throw new TgsError('too large');
      checkLayers(inner, depth + 1);
    };
    among.forEach(check);
  }

  checkLayers(layers as Layer[], 0);
  return { v, fr, ip, op, w, h, layers, assets: compositions };
}

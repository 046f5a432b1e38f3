/*
 * Paints a head and shoulders from a `Look`, with fixed proportions in scene units. `drawPortrait`
 * works from back to front: backdrop, rear hair, clothes and neck, head, beard, face, front hair,
 * glasses. Hair is split into two lists because one part must lie behind the head and the other
 * over the forehead. The seed affects nothing but the final grain, so the features depend on the
 * look alone.
 */
import { type Colour, Picture, type Shape, colour, ellipse, mix, polygon, rectangle, stroke, within, without } from './picture';
import { createRandom } from './random';

export interface Look {
  background: string;
  skin: string;
  hair: string;
  /**
   * Both hair functions switch on this value. `short`, `bun` and `curly` share the default front
   * hair and differ just behind the head.
   */
  style: 'short' | 'long' | 'bob' | 'bun' | 'curly' | 'none' | 'side';
  clothes: string;
  beard?: boolean;
  glasses?: boolean;
}

const DARK = colour('#2b2430');

function hairBehind(style: Look['style']): Shape[] {
  switch (style) {
    case 'long':
      return [ellipse(0.5, 0.4, 0.225, 0.25), rectangle(0.275, 0.4, 0.45, 0.4, 0.1)];
    case 'bob':
      return [ellipse(0.5, 0.42, 0.235, 0.24), rectangle(0.27, 0.4, 0.46, 0.22, 0.08)];
    case 'bun':
      return [ellipse(0.5, 0.15, 0.085, 0.08), ellipse(0.5, 0.39, 0.2, 0.215)];
    case 'curly':
      return Array.from({ length: 15 }, (_, at) => {
        // The angle runs from 0.94π to 2.06π. As y grows downwards, this puts the 15 circles over
        // the top of the head, with the outermost slightly below the arc's centre.
        const turn = Math.PI * (0.94 + (at / 14) * 1.12);
        return ellipse(0.5 + Math.cos(turn) * 0.19, 0.4 + Math.sin(turn) * 0.2, 0.072);
      });
    case 'short':
    case 'side':
      return [ellipse(0.5, 0.38, 0.188, 0.205)];
    case 'none':
      return [];
  }
}

/** The hair over the forehead: a cap with a hole for the face. */
function hairInFront(style: Look['style']): Shape[] {
  const cap = ellipse(0.5, 0.39, 0.183, 0.212);
  // Keeps the part of the cap above this height, so that hair does not run down over the cheeks.
  const above = (height: number) => within(cap, rectangle(0, 0, 1, height));
  switch (style) {
    case 'none':
      return [];
    case 'side':
      // The hole sits right of the middle, which leaves more hair on the left and suggests a
      // parting.
      return [without(above(0.4), ellipse(0.57, 0.46, 0.19, 0.175))];
    case 'bob':
      return [without(above(0.42), ellipse(0.5, 0.5, 0.2, 0.185))];
    case 'long':
      // Two holes leave a point of hair between them. The halves are clipped to end at 0.49 and
      // start at 0.485; the small overlap hides the seam.
      return [without(above(0.45), ellipse(0.42, 0.49, 0.155, 0.2)), without(above(0.45), ellipse(0.56, 0.49, 0.165, 0.2))].map(
        (half, at) => within(half, rectangle(at === 0 ? 0 : 0.485, 0, at === 0 ? 0.49 : 0.515, 1)),
      );
    default:
      return [without(above(0.38), ellipse(0.5, 0.48, 0.17, 0.19))];
  }
}

/** A person, from the shoulders up. */
export function drawPortrait(look: Look, seed: number, size = 512): Picture {
  const [back, skin, hair, clothes] = [look.background, look.skin, look.hair, look.clothes].map(colour) as [Colour, Colour, Colour, Colour];
  const shade = mix(skin, DARK, 0.16);
  // The view shows x from 0.1 to 0.9 and y from 0.04 to 0.84, so the lower part of the shoulders
  // falls outside the picture.
  const picture = new Picture(size, size, { left: 0.1, top: 0.04, scale: 0.8 }).sky(
    mix(back, colour('#ffffff'), 0.28),
    back,
    mix(back, DARK, 0.18),
  );
  picture.paint(ellipse(0.3, 0.25, 0.4), colour('#ffffff'), { alpha: 0.16, soft: 0.4 });

  const hairTone = (_x: number, y: number) => mix(mix(hair, colour('#ffffff'), 0.12), mix(hair, DARK, 0.25), Math.min(1, y * 1.4));
  for (const shape of hairBehind(look.style)) picture.paint(shape, hairTone);

  // Shoulders, neck and collar.
  picture.paint(ellipse(0.5, 1.06, 0.37, 0.34), (x) => mix(mix(clothes, colour('#ffffff'), 0.1), mix(clothes, DARK, 0.22), x));
  picture.paint(rectangle(0.425, 0.54, 0.15, 0.22, 0.07), shade);
  picture.paint(polygon([0.4, 0.725], [0.6, 0.725], [0.5, 0.84]), shade);
  picture.paint(stroke(0.03, [0.395, 0.72], [0.5, 0.85], [0.605, 0.72]), mix(clothes, colour('#ffffff'), 0.3));

  // Head.
  for (const x of [0.328, 0.672]) picture.paint(ellipse(x, 0.445, 0.027, 0.042), shade);
  // Shades the face towards the lower right: at (0.6, 0.5) the share is 0.22 + 0.06 = 0.28.
  // `Math.max` keeps the upper left at the plain skin colour.
  picture.paint(ellipse(0.5, 0.43, 0.17, 0.21), (x, y) => mix(skin, shade, Math.max(0, (x - 0.5) * 2.2 + (y - 0.45) * 1.2)));
  for (const x of [0.405, 0.595]) picture.paint(ellipse(x, 0.5, 0.04, 0.028), colour('#e8705f'), { alpha: 0.2, soft: 0.03 });
  if (look.beard) {
    // Slightly wider than the head, so the beard covers the outline of the jaw. The mouth comes
    // later and stays visible on top of it.
    const jaw = within(ellipse(0.5, 0.445, 0.174, 0.212), rectangle(0, 0.475, 1, 0.3));
    picture.paint(without(jaw, ellipse(0.5, 0.455, 0.132, 0.082)), hairTone, { alpha: 0.93 });
    picture.paint(rectangle(0.445, 0.512, 0.11, 0.018, 0.009), hairTone);
  }

  // Face.
  for (const x of [0.43, 0.57]) {
    picture.paint(ellipse(x, 0.435, 0.019, 0.0165), colour('#fffdf8'));
    picture.paint(ellipse(x, 0.436, 0.0125, 0.0145), DARK);
    picture.paint(ellipse(x + 0.004, 0.431, 0.004), colour('#ffffff'));
    // The sign flips between the eyes, so both brows drop at their outer ends.
    const tilt = x < 0.5 ? 0.006 : -0.006;
    picture.paint(stroke(0.0115, [x - 0.032, 0.396 + tilt], [x, 0.386], [x + 0.032, 0.396 - tilt]), mix(hair, DARK, 0.35));
  }
  picture.paint(stroke(0.009, [0.503, 0.45], [0.512, 0.484], [0.496, 0.488]), mix(skin, DARK, 0.3));
  // Nine points from x 0.452 to 0.548, sagging by 0.02 in the middle. The polygon closes along the
  // straight top and fills the mouth, while the stroke follows just the curve.
  const smile = Array.from({ length: 9 }, (_, at) => [0.452 + at * 0.012, 0.54 + Math.sin((at / 8) * Math.PI) * 0.02] as const);
  picture.paint(polygon(...smile), colour('#ffffff'));
  picture.paint(stroke(0.009, ...smile), colour('#a8433f'));

  for (const shape of hairInFront(look.style)) picture.paint(shape, hairTone);
  if (look.glasses) {
    // A rim is an ellipse with a smaller one cut out, 0.008 thick; the eyes show through the hole.
    for (const x of [0.43, 0.57]) picture.paint(without(ellipse(x, 0.437, 0.05, 0.043), ellipse(x, 0.437, 0.042, 0.035)), DARK);
    for (const [from, to] of [
      [0.48, 0.52],
      [0.335, 0.382],
      [0.618, 0.665],
    ] as const)
      picture.paint(stroke(0.008, [from, 0.432], [to, 0.432]), DARK);
  }
  return picture.develop(createRandom(seed), 3);
}

export const portrait = (look: Look, seed: number, size?: number): Uint8Array => drawPortrait(look, seed, size).jpeg(86);

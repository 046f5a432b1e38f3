/*
 * Paints shapes into a buffer of floating-point colours and turns the result into JPEG bytes. A
 * shape is a signed distance function with a bounding box, and `without` and `within` combine two
 * of them into a new one. `Picture.paint` evaluates the distance at pixel centres, converts it to
 * coverage and blends the fill over what is there, so the order of calls is the order of layers.
 * Shapes use scene units, which the view maps to pixels. `develop` alters the pixels in place and
 * belongs after the painting.
 */
import { encode } from 'jpeg-js';
import { type Random, createRandom } from './random';

/**
 * Channels run on a scale of 0 to 255 but may hold fractions, since `mix` does not round.
 */
export type Colour = readonly [red: number, green: number, blue: number];
export type Point = readonly [x: number, y: number];

/** Reads "#rrggbb". */
export const colour = (text: string): Colour => [1, 3, 5].map((at) => Number.parseInt(text.slice(at, at + 2), 16)) as unknown as Colour;
/**
 * The share is not clamped: 0 gives `from`, 1 gives `to`, and 1.5 between 100 and 200 gives 250.
 * Callers limit it where that matters.
 */
export const mix = (from: Colour, to: Colour, share: number): Colour => [
  from[0] + (to[0] - from[0]) * share,
  from[1] + (to[1] - from[1]) * share,
  from[2] + (to[2] - from[2]) * share,
];

/** A shape, given by the distance from its edge (negative inside) and its bounding box. */
export interface Shape {
  distance(x: number, y: number): number;
  /**
   * `paint` visits just the pixels in this box plus a margin. A box that is too small cuts the
   * shape off; one that is too large merely costs time.
   */
  box: readonly [left: number, top: number, right: number, bottom: number];
}

export const ellipse = (x: number, y: number, width: number, height = width): Shape => ({
  // `width` and `height` are radii. The result is exact for a circle and an estimate otherwise:
  // with radii 0.4 and 0.1, a point 0.5 to the right of the centre gives (1.25 - 1) * 0.1 = 0.025,
  // though the edge is 0.1 away.
  distance: (px, py) => (Math.hypot((px - x) / width, (py - y) / height) - 1) * Math.min(width, height),
  box: [x - width, y - height, x + width, y + height],
});

export const rectangle = (x: number, y: number, width: number, height: number, round = 0): Shape => ({
  distance(px, py) {
    // Symmetry folds the point into one quadrant, where `dx` and `dy` are positive beyond a side.
    // For a plain 4 by 2 rectangle at the origin, (5, 1) gives 1 and -1, so the distance is 1; the
    // centre gives -2 and -1, so it is -1.
    const dx = Math.abs(px - x - width / 2) - width / 2 + round;
    const dy = Math.abs(py - y - height / 2) - height / 2 + round;
    return Math.hypot(Math.max(dx, 0), Math.max(dy, 0)) + Math.min(Math.max(dx, dy), 0) - round;
  },
  box: [x, y, x + width, y + height],
});

function toSegment(px: number, py: number, from: Point, to: Point): number {
  const dx = to[0] - from[0];
  const dy = to[1] - from[1];
  // Clamping the projection to 0..1 makes points beyond an end measure to that end, which gives
  // strokes their round caps. The `|| 1` avoids 0 / 0 when both ends coincide.
  const share = Math.min(1, Math.max(0, ((px - from[0]) * dx + (py - from[1]) * dy) / (dx * dx + dy * dy || 1)));
  return Math.hypot(px - from[0] - dx * share, py - from[1] - dy * share);
}

const around = (points: readonly Point[], margin: number): Shape['box'] => {
  const [xs, ys] = [points.map(([x]) => x), points.map(([, y]) => y)];
  return [Math.min(...xs) - margin, Math.min(...ys) - margin, Math.max(...xs) + margin, Math.max(...ys) + margin];
};

export const polygon = (...points: Point[]): Shape => ({
  distance(px, py) {
    let nearest = Number.POSITIVE_INFINITY;
    let inside = false;
    // Starting at the last point includes the closing edge, so callers don't repeat the first
    // point.
    let from = points.at(-1)!;
    for (const to of points) {
      nearest = Math.min(nearest, toSegment(px, py, from, to));
      // Each edge crossed to the right of the point flips `inside`. The first condition also rules
      // out horizontal edges, so the division never meets a zero.
      if (from[1] > py !== to[1] > py && px < ((to[0] - from[0]) * (py - from[1])) / (to[1] - from[1]) + from[0]) inside = !inside;
      from = to;
    }
    return inside ? -nearest : nearest;
  },
  box: around(points, 0),
});

/** A line with round ends through all points. */
export const stroke = (width: number, ...points: Point[]): Shape => ({
  distance(px, py) {
    let nearest = Number.POSITIVE_INFINITY;
    for (let at = 1; at < points.length; at++) nearest = Math.min(nearest, toSegment(px, py, points[at - 1]!, points[at]!));
    return nearest - width / 2;
  },
  box: around(points, width / 2),
});

/** The first shape with the second one cut out. */
export const without = (shape: Shape, hole: Shape): Shape => ({
  // A point counts as inside when it is in the shape and outside the hole. Cutting can't enlarge a
  // shape, so its own box still fits.
  distance: (x, y) => Math.max(shape.distance(x, y), -hole.distance(x, y)),
  box: shape.box,
});
export const within = (shape: Shape, frame: Shape): Shape => ({
  distance: (x, y) => Math.max(shape.distance(x, y), frame.distance(x, y)),
  box: shape.box,
});

export interface Brush {
  alpha?: number;
  /** The width of a blurred edge. */
  soft?: number;
}

/** The visible part of a scene: its upper left corner and its height. */
export interface View {
  left: number;
  top: number;
  scale: number;
}

export class Picture {
  /**
   * Three floats per pixel, row by row from the top. Values may leave 0..255 until `rgba` clamps
   * them.
   */
  readonly #pixels: Float32Array;
  readonly #view: View;

  constructor(
    readonly width: number,
    readonly height: number,
    view: View = { left: 0, top: 0, scale: 1 },
  ) {
    this.#pixels = new Float32Array(width * height * 3);
    this.#view = view;
  }

  #blend(at: number, shade: Colour, cover: number): void {
    const pixels = this.#pixels;
    pixels[at]! += (shade[0] - pixels[at]!) * cover;
    pixels[at + 1]! += (shade[1] - pixels[at + 1]!) * cover;
    pixels[at + 2]! += (shade[2] - pixels[at + 2]!) * cover;
  }

  /** A gradient from top to bottom. */
  sky(...colours: Colour[]): this {
    for (let row = 0; row < this.height; row++) {
      // With three colours and a height of 100, row 75 gives 1.5: halfway between the second and
      // the third. The gradient follows pixel rows, not the view, and covers everything, so it has
      // to come first.
      const place = (row / this.height) * (colours.length - 1);
      const at = Math.floor(place);
      const shade = mix(colours[at]!, colours[at + 1] ?? colours[at]!, place - at);
      for (let column = 0; column < this.width; column++) this.#blend((row * this.width + column) * 3, shade, 1);
    }
    return this;
  }

  paint(shape: Shape, fill: Colour | ((x: number, y: number) => Colour), { alpha = 1, soft = 0 }: Brush = {}): this {
    const { width, height } = this;
    // The size of one pixel in scene units. Adding it to `soft` keeps the edge at least one pixel
    // wide, which smooths outlines.
    const unit = this.#view.scale / height;
    const edge = soft + unit;
    const margin = edge / unit;
    const [left, right] = [shape.box[0], shape.box[2]].map((x) => (x - this.#view.left) / unit) as [number, number];
    const [top, bottom] = [shape.box[1], shape.box[3]].map((y) => (y - this.#view.top) / unit) as [number, number];
    for (let row = Math.max(0, Math.floor(top - margin)); row < Math.min(height, bottom + margin); row++)
      for (let column = Math.max(0, Math.floor(left - margin)); column < Math.min(width, right + margin); column++) {
        const x = this.#view.left + (column + 0.5) * unit;
        const y = this.#view.top + (row + 0.5) * unit;
        // Coverage is 0.5 on the outline, 1 from half an edge width inside and 0 from half an edge
        // width outside.
        const cover = Math.min(1, Math.max(0, 0.5 - shape.distance(x, y) / edge)) * alpha;
        if (cover === 0) continue;
        const shade = typeof fill === 'function' ? fill(x, y) : fill;
        const at = (row * width + column) * 3;
        this.#blend(at, shade, cover);
      }
    return this;
  }

  /** Adds darker corners and noise, as in a photo. */
  develop(random: Random, grain = 6): this {
    for (let row = 0, at = 0; row < this.height; row++)
      for (let column = 0; column < this.width; column++, at += 3) {
        // Runs from 0 in the centre to about 0.71 in a corner, so the brightness factor falls from
        // 1.03 to about 0.855.
        const away = Math.hypot(column / this.width - 0.5, row / this.height - 0.5);
        // One number serves all three channels, so the grain is grey. A grain of 6 shifts values
        // by at most 3.
        const noise = (random.next() - 0.5) * grain;
        for (let part = 0; part < 3; part++) this.#pixels[at + part]! = this.#pixels[at + part]! * (1.03 - away * away * 0.35) + noise;
      }
    return this;
  }

  /** Returns a smaller copy, whose longer side has this many pixels. */
  shrink(longest: number): Picture {
    const factor = Math.max(this.width, this.height) / longest;
    const small = new Picture(Math.round(this.width / factor), Math.round(this.height / factor));
    for (let row = 0, to = 0; row < small.height; row++)
      for (let column = 0; column < small.width; column++)
        for (let part = 0; part < 3; part++, to++) {
          let sum = 0;
          let count = 0;
          // Averages the source pixels under each target pixel. With a factor of 2.5, row 0 reads
          // rows 0 to 2 and row 1 reads 2 to 4, so neighbours can share a row.
          for (let y = Math.floor(row * factor); y < Math.min(this.height, (row + 1) * factor); y++)
            for (let x = Math.floor(column * factor); x < Math.min(this.width, (column + 1) * factor); x++, count++)
              sum += this.#pixels[(y * this.width + x) * 3 + part]!;
          small.#pixels[to] = sum / count;
        }
    return small;
  }

  /** Red, green, blue and an opaque alpha, pixel by pixel. */
  rgba(): Uint8ClampedArray {
    const data = new Uint8ClampedArray(this.width * this.height * 4).fill(255);
    const pixels = this.#pixels;
    for (let from = 0, to = 0; from < pixels.length; from += 3, to += 4) {
      data[to] = pixels[from]!;
      data[to + 1] = pixels[from + 1]!;
      data[to + 2] = pixels[from + 2]!;
    }
    return data;
  }

  jpeg(quality = 82): Uint8Array {
    return new Uint8Array(encode({ width: this.width, height: this.height, data: this.rgba() }, quality).data);
  }
}

/** A ridge of hills or waves from edge to edge, down to the bottom. */
export function ridge(aspect: number, height: number, rise: number, seed: number, rough = 1): Shape {
  const random = createRandom(seed);
  // Sums five sine waves, the faster ones smaller: at `rough` 1 the second is `rise` / 3.4.
  // Together they stay below 1.5 times `rise`, so the box's 2.5 leaves room.
  const waves = [1, 2.3, 5.1, 11.7, 23].map((pace, at) => ({ pace, phase: random.next() * 7, size: rise / (1 + at * at * (2.4 / rough)) }));
  const top = (x: number) => waves.reduce((y, { pace, phase, size }) => y + Math.sin(x * pace + phase) * size, height);
  return { distance: (x, y) => top(x) - y, box: [0, height - rise * 2.5, aspect, 1] };
}

// Draws the tray images. Run by hand when the mark changes; what it writes is committed.
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { shellConfig, shellModule } from './shell-config.js';

const ASSETS = fileURLToPath(new URL('../src/assets', import.meta.url));
const WHITE = '#ffffff';
const BLACK = '#000000';
const UNREAD = '#e53935';
const SAMPLES = 8;

// Shapes answer whether a point lies inside; the mark fills the square from 0 to 1.
const disc = (cx, cy, r) => (x, y) => (x - cx) ** 2 + (y - cy) ** 2 <= r * r;
const box = (left, top, right, bottom, r = 0) => {
  const near = (at, from, to) => Math.max(from + r - at, at - to + r, 0);
  return (x, y) => x >= left && x <= right && y >= top && y <= bottom && Math.hypot(near(x, left, right), near(y, top, bottom)) <= r + 1e-9;
};
const without = (shape, hole) => (x, y) => shape(x, y) && !hole(x, y);
const placed = (shape, left, top, side) => (x, y) => shape((x - left) / side, (y - top) / side);

/** A tile that speaks: a rounded bubble with the product's initial cut out. */
function mark(x, y) {
  const tail = x >= 0.2 && y >= 0.8 && x + 1.25 * y <= 1.45;
  const letter = box(0.22, 0.2, 0.78, 0.35)(x, y) || box(0.425, 0.2, 0.575, 0.68)(x, y);
  return (box(0, 0, 1, 0.87, 0.24)(x, y) || tail) && !letter;
}

/** Paints layers of [shape, colour] over each other, with smooth edges. */
function draw(size, layers) {
  const rgba = new Uint8Array(size * size * 4);
  for (let pixel = 0; pixel < size * size; pixel++) {
    const left = pixel % size;
    const top = Math.floor(pixel / size);
    let [red, green, blue, alpha] = [0, 0, 0, 0];
    for (const [shape, colour] of layers) {
      let inside = 0;
      for (let i = 0; i < SAMPLES * SAMPLES; i++)
        if (shape(left + ((i % SAMPLES) + 0.5) / SAMPLES, top + (Math.floor(i / SAMPLES) + 0.5) / SAMPLES)) inside++;
      const cover = inside / SAMPLES ** 2;
      const over = (below, at) => parseInt(colour.slice(at, at + 2), 16) * cover + below * (1 - cover);
      [red, green, blue, alpha] = [over(red, 1), over(green, 3), over(blue, 5), cover + alpha * (1 - cover)];
    }
    // The sums are weighted by their cover; a picture file wants the plain colour.
    rgba.set(alpha === 0 ? [0, 0, 0, 0] : [red / alpha, green / alpha, blue / alpha, alpha * 255].map(Math.round), pixel * 4);
  }
  return rgba;
}

/** The menu-bar image: the system colours its black silhouette. */
function template(size, unread) {
  const silhouette = placed(mark, 1, 1, size - 2);
  if (!unread) return draw(size, [[silhouette, BLACK]]);
  const r = 0.19 * size;
  return draw(size, [
    [without(silhouette, disc(size - r, r, 1.45 * r)), BLACK],
    [disc(size - r, r, r), BLACK],
  ]);
}

/** The tile of the Windows notification area. */
function tray(size, unread, background) {
  const side = 0.7227 * size;
  const r = 0.28 * size;
  return draw(size, [
    [box(0, 0, size, size, 0.195 * size), background],
    [placed(mark, (size - side) / 2, (size - side) / 2, side), WHITE],
    ...(unread ? [[disc(size - r, r, r), UNREAD]] : []),
  ]);
}

const { encodePng } = await shellModule('png');
const { BACKGROUND } = await shellConfig();
mkdirSync(ASSETS, { recursive: true });
const write = (name, size, rgba) => writeFileSync(path.join(ASSETS, `${name}.png`), encodePng(rgba, size));

for (const [suffix, size] of Object.entries({ '': 18, '@2x': 36 })) {
  write(`trayTemplate${suffix}`, size, template(size, false));
  write(`trayUnreadTemplate${suffix}`, size, template(size, true));
}
for (const [suffix, size] of Object.entries({ '': 16, '@1.25x': 20, '@1.5x': 24, '@2x': 32, '@3x': 48 })) {
  write(`tray${suffix}`, size, tray(size, false, BACKGROUND));
  write(`tray-unread${suffix}`, size, tray(size, true, BACKGROUND));
}
console.log('Icons written to src/assets/.');

import { encodePng } from './png';

/** A 3 × 5 font: 15 bits a character, row by row. */
const GLYPHS: Readonly<Record<string, string>> = {
  0: '111101101101111',
  1: '010110010010111',
  2: '111001111100111',
  3: '111001111001111',
  4: '101101111001001',
  5: '111100111001111',
  6: '111100111101111',
  7: '111001010010010',
  8: '111101111101111',
  9: '111101111001111',
  '+': '000010111010000',
};

function drawDisc(rgba: Uint8Array, size: number): void {
  const radius = size / 2;
  const samples = [0.125, 0.375, 0.625, 0.875];
  for (let y = 0; y < size; y++)
    for (let x = 0; x < size; x++) {
      let inside = 0;
      for (const i of samples) for (const j of samples) if ((x + i - radius) ** 2 + (y + j - radius) ** 2 <= radius ** 2) inside++;
      rgba.set([0xe5, 0x39, 0x35, Math.round((inside * 255) / 16)], (y * size + x) * 4);
    }
}

/** A red disc with up to three white characters; `size` is a multiple of 16. */
function renderBadge(label: string, size: number): Uint8Array {
  const rgba = new Uint8Array(size * size * 4);
  drawDisc(rgba, size);
  const glyphs = [...label].flatMap((character) => GLYPHS[character] ?? []).slice(0, 3);
  const unit = size / 16;
  const cell = glyphs.length === 1 ? 2 * unit : unit;
  const step = 3 * cell + unit;
  const left = Math.round((size - glyphs.length * step + unit) / 2);
  const top = Math.round((size - 5 * cell) / 2);
  glyphs.forEach((glyph, k) => {
    [...glyph].forEach((bit, at) => {
      if (bit === '0') return;
      const x = left + k * step + (at % 3) * cell;
      const y = top + Math.floor(at / 3) * cell;
      for (let row = y; row < y + cell; row++) rgba.fill(0xff, (row * size + x) * 4, (row * size + x + cell) * 4);
    });
  });
  return rgba;
}

export const badgePng = (label: string, size: number): Buffer => encodePng(renderBadge(label, size), size);

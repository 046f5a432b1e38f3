import sharp from 'sharp';
import { expect, test } from 'vitest';
import { ico, template } from './make-icons.js';

const pixels = async (image: Buffer) => [...(await sharp(image).ensureAlpha().raw().toBuffer())];

test('the Windows icon has an image for each size, small ones with rows from bottom to top', async () => {
  // Red above, blue below.
  const half = { create: { width: 256, height: 128, channels: 4, background: '#0000ff' } } as const;
  const image = await sharp({ create: { width: 256, height: 256, channels: 4, background: '#ff0000' } })
    .composite([{ input: await sharp(half).png().toBuffer(), left: 0, top: 128 }])
    .png()
    .toBuffer();
  const file = await ico(image, [16, 256]);
  const entries = [0, 1].map((at) => {
    const entry = 6 + 16 * at;
    return { width: file[entry], height: file[entry + 1], size: file.readUInt32LE(entry + 8), offset: file.readUInt32LE(entry + 12) };
  });
  expect([...file.subarray(0, 6)]).toEqual([0, 0, 1, 0, 2, 0]);
  expect(entries[0]).toEqual({ width: 16, height: 16, size: 40 + 1024 + 64, offset: 38 });
  expect(entries[1]).toMatchObject({ width: 0, height: 0, offset: 38 + 1128 });
  expect(file).toHaveLength(entries[1]!.offset + entries[1]!.size);
  expect([...file.subarray(38 + 40, 38 + 44)]).toEqual([255, 0, 0, 255]);
  expect((await sharp(file.subarray(entries[1]!.offset)).metadata()).format).toBe('png');
});

test('the menu-bar icon is black, with a gap around its unread dot', async () => {
  const [plain, unread] = await Promise.all([false, true].map(async (dot) => pixels(await template(36, dot))));
  for (const image of [plain!, unread!]) expect(image.some((value, at) => at % 4 !== 3 && value > 0)).toBe(false);
  const alpha = (image: number[], x: number, y: number) => image[(y * 36 + x) * 4 + 3];
  expect([alpha(plain!, 2, 10), alpha(unread!, 2, 10)]).toEqual([255, 255]);
  // Down from the dot's centre: the dot, the gap, the mark again.
  expect([6, 15, 20].map((y) => alpha(unread!, 29, y))).toEqual([255, 0, 255]);
});

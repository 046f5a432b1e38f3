// Makes every icon of the app and its installers from the logo mark. Run by hand when the mark changes; what it writes is committed.
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import sharp from 'sharp';
import { shellConfig } from './shell-config.js';

const at = (name) => fileURLToPath(new URL(`../${name}`, import.meta.url));
const MARK = at('build/mark.svg');
const CANVAS = 1024;
const UNREAD = '#e53935';
const CLEAR = { r: 0, g: 0, b: 0, alpha: 0 };
const { BACKGROUND } = await shellConfig();

const drawn = (size, shapes) => Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" width="${size}" height="${size}">${shapes}</svg>`);
const disc = (size, x, y, r, colour) => drawn(size, `<circle cx="${x}" cy="${y}" r="${r}" fill="${colour}"/>`);

/** The mark without its margin, fitted into a square. */
export async function mark(size) {
  // The drawing is 100 units wide at 72 dots per inch. Render it four times as large, so that it is smooth when scaled down.
  const trimmed = await sharp(MARK, { density: (72 * 4 * size) / 100 })
    .trim()
    .png()
    .toBuffer();
  return sharp(trimmed).resize(size, size, { fit: 'contain', background: CLEAR, kernel: 'lanczos3' }).png().toBuffer();
}

/** The mark on its dark tile, in the middle of the canvas. */
export async function master(tile, radius, logo) {
  const offset = (CANVAS - tile) / 2;
  const square = `<rect x="${offset}" y="${offset}" width="${tile}" height="${tile}" rx="${radius}" fill="${BACKGROUND}"/>`;
  return sharp(drawn(CANVAS, square))
    .composite([{ input: await mark(logo) }])
    .png()
    .toBuffer();
}

export const resized = (image, size) => sharp(image).resize(size, size, { kernel: 'lanczos3' }).png().toBuffer();

/** Small images are stored as bitmaps, which every part of Windows can read. Their rows run from bottom to top. */
async function bitmap(image, size) {
  const { data } = await sharp(await resized(image, size))
    .ensureAlpha()
    .raw()
    .toBuffer({ resolveWithObject: true });
  const header = Buffer.alloc(40);
  header.writeUInt32LE(40, 0);
  header.writeInt32LE(size, 4);
  // The height counts the rows of colours and those of the mask.
  header.writeInt32LE(2 * size, 8);
  header.writeUInt16LE(1, 12);
  header.writeUInt16LE(32, 14);
  const pixels = Buffer.alloc(size * size * 4);
  for (let y = 0; y < size; y++)
    for (let x = 0; x < size; x++) {
      const from = (y * size + x) * 4;
      const to = ((size - 1 - y) * size + x) * 4;
      pixels.set([data[from + 2], data[from + 1], data[from], data[from + 3]], to);
    }
  return Buffer.concat([header, pixels, Buffer.alloc(size * 4 * Math.ceil(size / 32))]);
}

export async function ico(image, sizes) {
  const images = await Promise.all(sizes.map((size) => (size >= 256 ? resized(image, size) : bitmap(image, size))));
  const header = Buffer.alloc(6 + 16 * sizes.length);
  header.writeUInt16LE(1, 2);
  header.writeUInt16LE(sizes.length, 4);
  let offset = header.length;
  for (const [index, size] of sizes.entries()) {
    const entry = 6 + 16 * index;
    header.writeUInt8(size % 256, entry);
    header.writeUInt8(size % 256, entry + 1);
    header.writeUInt16LE(1, entry + 4);
    header.writeUInt16LE(32, entry + 6);
    header.writeUInt32LE(images[index].length, entry + 8);
    header.writeUInt32LE(offset, entry + 12);
    offset += images[index].length;
  }
  return Buffer.concat([header, ...images]);
}

/** The menu-bar image: a black silhouette, which the system colours. */
export async function template(size, unread) {
  const { data, info } = await sharp(await mark(size - 2))
    .extend({ top: 1, bottom: 1, left: 1, right: 1, background: CLEAR })
    .ensureAlpha()
    .raw()
    .toBuffer({ resolveWithObject: true });
  for (let pixel = 0; pixel < data.length; pixel += 4) data.fill(0, pixel, pixel + 3);
  const silhouette = sharp(data, { raw: { width: info.width, height: info.height, channels: 4 } });
  if (!unread) return silhouette.png().toBuffer();
  const r = 0.19 * size;
  return silhouette
    .composite([
      { input: disc(size, size - r, r, 1.45 * r, '#000000'), blend: 'dest-out' },
      { input: disc(size, size - r, r, r, '#000000') },
    ])
    .png()
    .toBuffer();
}

/** The icon for the notification area of Windows. */
export async function tray(image, size, unread) {
  const tile = await resized(image, size);
  const r = 0.28 * size;
  return unread
    ? sharp(tile)
        .composite([{ input: disc(size, size - r, r, r, UNREAD) }])
        .png()
        .toBuffer()
    : tile;
}

export const macMaster = () => master(824, 185, 580);
export const windowsMaster = () => master(CANVAS, 200, 740);

async function makeIcns(image) {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'icons-'));
  try {
    const set = path.join(folder, 'icon.iconset');
    mkdirSync(set);
    for (const size of [16, 32, 128, 256, 512]) {
      writeFileSync(path.join(set, `icon_${size}x${size}.png`), await resized(image, size));
      writeFileSync(path.join(set, `icon_${size}x${size}@2x.png`), await resized(image, 2 * size));
    }
    execFileSync('/usr/bin/iconutil', ['-c', 'icns', set, '-o', at('build/icon.icns')]);
  } finally {
    rmSync(folder, { recursive: true });
  }
}

async function makeAll() {
  const [mac, windows] = await Promise.all([macMaster(), windowsMaster()]);
  writeFileSync(at('build/icon.png'), mac);
  writeFileSync(at('build/icon.ico'), await ico(windows, [16, 24, 32, 48, 64, 128, 256]));
  if (process.platform === 'darwin') await makeIcns(mac);
  else console.warn('build/icon.icns can only be made on macOS: the present one stays.');
  mkdirSync(at('src/assets'), { recursive: true });
  for (const [suffix, size] of Object.entries({ '': 18, '@2x': 36 })) {
    writeFileSync(at(`src/assets/trayTemplate${suffix}.png`), await template(size, false));
    writeFileSync(at(`src/assets/trayUnreadTemplate${suffix}.png`), await template(size, true));
  }
  for (const [suffix, size] of Object.entries({ '': 16, '@1.25x': 20, '@1.5x': 24, '@2x': 32, '@3x': 48 })) {
    writeFileSync(at(`src/assets/tray${suffix}.png`), await tray(windows, size, false));
    writeFileSync(at(`src/assets/tray-unread${suffix}.png`), await tray(windows, size, true));
  }
  console.log('Icons written to build/ and src/assets/.');
}

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href) await makeAll();

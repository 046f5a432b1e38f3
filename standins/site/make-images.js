// Draws the images of the site's pages from the product's logo. Run it by hand when the logo changes, and commit the images.
import { mkdirSync, writeFileSync } from 'node:fs';
import sharp from 'sharp';
import { mark, resized, windowsMaster } from '../../desktop/scripts/make-icons.js';

const WIDTH = 183;
const HEIGHT = 36;
const FOLDER = new URL('images/', import.meta.url);

/** The logo beside the product's name, in one colour. */
async function logo(colour) {
  const name = `<text x="46" y="26.5" font-family="Noto Sans" font-weight="600" font-size="25" textLength="136" fill="#ffffff">Tessarine</text>`;
  const words = Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" width="${WIDTH}" height="${HEIGHT}">${name}</svg>`);
  const shape = await sharp(words)
    .composite([{ input: await mark(32), left: 1, top: 2 }])
    .png()
    .toBuffer();
  const filled = sharp({ create: { width: WIDTH, height: HEIGHT, channels: 4, background: colour } });
  return filled
    .composite([{ input: shape, blend: 'dest-in' }])
    .png()
    .toBuffer();
}

mkdirSync(FOLDER, { recursive: true });
const put = (name, image) => writeFileSync(new URL(name, FOLDER), image);
const tile = await windowsMaster();
put('favicon-32.png', await resized(tile, 32));
put('app-192.png', await resized(tile, 192));
put('logo.png', await logo('#f5f7f9'));
put('logo-light.png', await logo('#111820'));

import { randomFillSync } from 'node:crypto';
import { mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { startApp } from '../app';
import { press, signIn, siteWithOlena } from '../person';
import { connect, drive, withTelegram } from '../telegram/simulated';
import { type Bench, type Measured, median } from './bench';

const ROUNDS = 7;
const TIMES = 1.5;
const MIB = 1024 * 1024;

/** A photo of 24 megapixels and at least 20 MB. */
async function makePhoto(file: string): Promise<void> {
  const [width, height] = [6000, 4000];
  const grain = randomFillSync(Buffer.alloc(width * height * 3));
  // Noise alone would be larger than any camera's file.
  for (let at = 0; at < grain.length; at++) grain[at] = 96 + ((at / 6000) % 64) + (grain[at]! >> 2);
  await sharp(grain, { raw: { width, height, channels: 3 } })
    .jpeg({ quality: 98 })
    .toFile(file);
  const { size } = statSync(file);
  if (size < 20 * MIB) throw new Error(`The photo has only ${size} bytes.`);
}

/** From the press on the picture in the chat until the large one can be painted. */
const opening = (page: Page): Promise<{ time: number; address: string }> =>
  page.evaluate(async () => {
    const pictures = [...document.querySelectorAll<HTMLElement>('[data-testid="feed"] [aria-label="Photo"]')];
    const start = performance.now();
    pictures.at(-1)!.click();
    for (;;) {
      const image = [...document.querySelectorAll('img')].find(({ naturalWidth }) => naturalWidth === 6000);
      if (performance.now() - start > 60_000) throw new Error('The photo never showed.');
      if (image && getComputedStyle(image).visibility === 'visible') {
        await image.decode();
        return { time: performance.now() - start, address: image.src };
      }
      await new Promise((next) => setTimeout(next));
    }
  });

/** The same bytes under an address that the browser doesn't hold yet. */
const decoding = (page: Page, address: string): Promise<number> =>
  page.evaluate(async (src) => {
    const image = new Image();
    const start = performance.now();
    image.src = src;
    await image.decode();
    return performance.now() - start;
  }, `${address}?bare`);

async function viewing(): Promise<Measured> {
  const folder = mkdtempSync(path.join(tmpdir(), 'tessarine-photo-'));
  const site = await siteWithOlena();
  const app = await startApp({ site, ...withTelegram('bench-telegram-viewer'), size: { width: 1200, height: 800 } });
  const { page } = app;
  const [ours, bare]: [number[], number[]] = [[], []];
  try {
    const photo = path.join(folder, 'large.jpg');
    await makePhoto(photo);
    await signIn(page, site);
    await connect(app);
    await page.getByTestId('chat-list').getByText('Mira Reed', { exact: true }).first().click();
    for (let round = 0; round < ROUNDS; round++) {
      const rows = page.getByTestId('feed').locator('[data-key]');
      const before = await rows.last().getAttribute('data-key');
      await drive(app, `/large Mira ${photo}`);
      await page.waitForFunction((key) => {
        const last = [...document.querySelectorAll<HTMLElement>('[data-testid="feed"] [data-key]')].at(-1);
        return last?.dataset['key'] !== key && last?.querySelector<HTMLImageElement>('img:not([src^="data:"])')?.naturalWidth;
      }, before);
      const { time, address } = await opening(page);
      ours.push(time);
      bare.push(await decoding(page, address));
      await press(page, 'Back');
    }
    return { figure: median(ours), limit: TIMES * median(bare), unit: 'ms' };
  } finally {
    await app[Symbol.asyncDispose]();
    await site.close();
    rmSync(folder, { recursive: true, force: true });
  }
}

export const benches: Bench[] = [{ name: 'Telegram: a downloaded photo of 20 MB in the viewer, 1.5 times bare', run: viewing }];

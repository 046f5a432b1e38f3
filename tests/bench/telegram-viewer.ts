import { randomBytes } from 'node:crypto';
import { copyFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { startApp } from '../app';
import { press, signIn, siteWithOlena } from '../sign-in-steps';
import { connect, runTelegramCommand, withTelegram } from '../telegram/simulated';
import { type Bench, type Measured, median } from './bench';

const RUNS = 5;

/** The time from the click on the newest photo until the viewer has drawn it, and the photo's URL in the viewer. */
const viewed = (page: Page): Promise<{ ms: number; src: string }> =>
  page.evaluate(async () => {
    const frame = () => new Promise((done) => requestAnimationFrame(() => setTimeout(done)));
    const photos = document.querySelectorAll<HTMLElement>('[data-testid="feed"] img[src*="/photos/"]');
    const start = performance.now();
    [...photos].at(-1)!.click();
    let shown: HTMLImageElement | null = null;
    while (!shown?.complete) {
      await new Promise((done) => setTimeout(done));
      shown = document.querySelector('[data-route="TgMediaViewer"] img');
    }
    await shown.decode();
    await frame();
    return { ms: performance.now() - start, src: shown.src };
  });

/** The time for the same picture from another file, drawn at the same size by a plain image element. */
const bare = (page: Page, address: string): Promise<number> =>
  page.evaluate(async (src) => {
    const frame = () => new Promise((done) => requestAnimationFrame(() => setTimeout(done)));
    const start = performance.now();
    const image = new Image();
    image.style.cssText = 'position: fixed; inset: 0; width: 100%; height: 100%; object-fit: contain; z-index: 99';
    image.src = src;
    document.body.append(image);
    await image.decode();
    await frame();
    const ms = performance.now() - start;
    image.remove();
    return ms;
  }, address);

async function view(): Promise<Measured> {
  const site = await siteWithOlena();
  const app = await startApp({ site, ...withTelegram('bench-telegram-viewer') });
  const { page } = app;
  try {
    await signIn(page, site);
    await connect(app);
    await page.getByTestId('chat-list').getByText('Mira Reed', { exact: true }).first().click();
    const [width, height] = [4800, 3600];
    // Random pixels make a file of 20 MB.
    const picture = sharp(randomBytes(width * height * 3), { raw: { width, height, channels: 3 } }).jpeg({ quality: 97 });
    const file = path.join(app.profile, 'large.jpg');
    await picture.toFile(file);
    const figures: { viewer: number; bare: number }[] = [];
    const newest = () => page.getByTestId('feed').locator('img[src*="/photos/"]').last().getAttribute('src');
    for (let run = 0; run < RUNS; run++) {
      const before = await newest();
      await runTelegramCommand(app, `/picture Mira ${file}`);
      while ((await newest()) === before) await page.waitForTimeout(50);
      const { ms, src } = await viewed(page);
      const shown = decodeURIComponent(new URL(src).pathname);
      const name = `bare-${run}.jpg`;
      copyFileSync(shown, path.join(path.dirname(shown), name));
      await press(page, 'Back');
      // Wait until the chat is drawn again.
      await page.waitForTimeout(500);
      figures.push({ viewer: ms, bare: await bare(page, new URL(name, src).href) });
    }
    return { figure: median(figures.map(({ viewer }) => viewer)), limit: 1.5 * median(figures.map((one) => one.bare)), unit: 'ms' };
  } finally {
    await app[Symbol.asyncDispose]();
    await site.close();
  }
}

export const benches: Bench[] = [{ name: 'a downloaded photo of 20 MB from Telegram, 1.5 times bare', run: view }];

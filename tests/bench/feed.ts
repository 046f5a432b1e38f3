import type { Page } from 'playwright-core';
import { buildFeedPage, openBrowser, openFeedPage } from '../feed/build';
import { type Bench, type Measured, median } from './bench';

const ROUNDS = 15;
const MESSAGES = 10_000;
const FRAME_MS = 1000 / 60;

/** The time from the call until a frame shows the row in the middle. */
const jump = (page: Page, key: string): Promise<number> =>
  page.evaluate(async (target) => {
    const start = performance.now();
    window.lab.reveal(target);
    for (;;) {
      await new Promise(requestAnimationFrame);
      const row = document.querySelector(`[data-key="${target}"]`)?.getBoundingClientRect();
      if (row && Math.abs(row.top + row.height / 2 - innerHeight / 2) < 1) return performance.now() - start;
      if (performance.now() - start > 5000) throw new Error(`${target} never came into view.`);
    }
  }, key);

async function jumps(): Promise<Measured> {
  const code = await buildFeedPage();
  const browser = await openBrowser();
  try {
    const pages = { ours: await openFeedPage(browser, code, 'ours'), bare: await openFeedPage(browser, code, 'bare') };
    const times = { ours: [] as number[], bare: [] as number[] };
    for (const page of Object.values(pages)) await page.evaluate((to) => window.lab.show(0, to), MESSAGES);
    for (let round = 0; round < ROUNDS; round++) {
      const key = `m${100 + ((round * 6073) % (MESSAGES - 200))}`;
      for (const list of ['ours', 'bare'] as const) {
        await pages[list].bringToFront();
        times[list].push(await jump(pages[list], key));
      }
    }
    // The screen only shows whole frames, so round up.
    const shown = (figures: number[]) => Math.ceil(median(figures) / FRAME_MS) * FRAME_MS;
    return { figure: shown(times.ours), limit: shown(times.bare), unit: 'ms' };
  } finally {
    await browser.close();
  }
}

export const benches: Bench[] = [{ name: 'jump to a far message, beside the bare list library', run: jumps }];

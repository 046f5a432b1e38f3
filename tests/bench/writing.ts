/** What a page takes for a key, and for a message of the user's own. */
import type { Page } from 'playwright-core';
import { type Measured, median } from './bench';

const RUNS = 15;
const FRAME_MS = 1000 / 60;

/** The work that each key makes in the field that has the keyboard. */
export async function typeLine(page: Page): Promise<Measured> {
  await page.evaluate(() => {
    const work: number[] = [];
    const nextTask = (task: () => void) => {
      const { port1, port2 } = new MessageChannel();
      port1.onmessage = task;
      port2.postMessage(null);
    };
    /** From the key to the end of its events, and from the frame's beginning to its end: the wait between them is no work. */
    const measure = () => {
      const pressed = performance.now();
      let handled = Infinity;
      nextTask(() => (handled = performance.now()));
      requestAnimationFrame(() => {
        const frame = performance.now();
        nextTask(() => work.push(Math.min(handled, frame) - pressed + performance.now() - frame));
      });
    };
    addEventListener('keydown', measure, true);
    Object.assign(window, { work });
  });
  await page.keyboard.type('A line of some length, typed like any other', { delay: 40 });
  const work = await page.evaluate(() => (window as unknown as { work: number[] }).work);
  return { figure: median(work), limit: FRAME_MS, unit: 'ms' };
}

/** From Enter until a frame is drawn with the message in the feed. */
export async function sendLines(page: Page): Promise<Measured> {
  const field = page.getByLabel('Message', { exact: true });
  const times: number[] = [];
  for (let run = 0; run < RUNS; run++) {
    const text = `Here it is, ${run}`;
    await field.fill(text);
    // The watch stands before the key is pressed.
    const watch = await page.evaluateHandle((wanted) => {
      const seen = { ms: 0 };
      const onKey = () => {
        const pressed = performance.now();
        const look = () => {
          if (document.querySelector('[data-testid="feed"]')?.textContent?.includes(wanted)) seen.ms = performance.now() - pressed;
          else requestAnimationFrame(look);
        };
        requestAnimationFrame(look);
      };
      addEventListener('keydown', onKey, { capture: true, once: true });
      return seen;
    }, text);
    // Nobody lets go of a key before the next frame.
    await page.keyboard.down('Enter');
    await page.waitForFunction((seen) => seen.ms > 0, watch);
    await page.keyboard.up('Enter');
    times.push(await watch.evaluate((seen) => seen.ms));
  }
  return { figure: median(times), limit: 2 * FRAME_MS, unit: 'ms' };
}

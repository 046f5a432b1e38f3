import { writeFile } from 'node:fs/promises';
import type { Page } from 'playwright-core';

/** Ends all animations and hides the text cursor, so that a screenshot doesn't depend on the moment. */
const still = (): void => {
  for (const animation of document.getAnimations()) {
    if (animation.playState !== 'running') continue;
    if (animation.effect?.getComputedTiming().endTime === Infinity) animation.cancel();
    else animation.finish();
  }
  const sheet = new CSSStyleSheet();
  sheet.replaceSync('* { caret-color: transparent !important }');
  document.adoptedStyleSheets = [sheet];
};

/** Resolves when the images are loaded and the page no longer changes. Some pages never stop changing, so there is a time limit. */
const rest = async (): Promise<void> => {
  const until = performance.now() + 1500;
  let changed = performance.now();
  const watch = new MutationObserver(() => (changed = performance.now()));
  watch.observe(document, { subtree: true, childList: true, attributeFilter: ['src'] });
  // A worker draws stickers into a canvas, which is no change of the DOM.
  const isBlank = (canvas: HTMLCanvasElement) => {
    const copy = new OffscreenCanvas(8, 8).getContext('2d')!;
    copy.drawImage(canvas, 0, 0, 8, 8);
    return !copy.getImageData(0, 0, 8, 8).data.some((channel) => channel !== 0);
  };
  const isMoving = () =>
    performance.now() - changed < 200 ||
    [...document.images].some(({ complete }) => !complete) ||
    [...document.querySelectorAll('canvas')].some(isBlank);
  while (performance.now() < until && isMoving()) await new Promise((done) => setTimeout(done, 20));
  watch.disconnect();
};

/** Takes screenshots of the page. Playwright's own method compresses them more, which would take longer than everything else. */
export async function camera(page: Page) {
  const browser = await page.context().newCDPSession(page);
  await page.evaluate(rest);
  return {
    async take(file: string): Promise<void> {
      await page.evaluate(still);
      const { data } = await browser.send('Page.captureScreenshot', { format: 'png', optimizeForSpeed: true });
      await writeFile(file, data, 'base64');
    },
    close: () => browser.detach(),
  };
}

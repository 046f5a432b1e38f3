import { chromium, type Browser, type Page } from 'playwright-core';
import { rolldown } from 'rolldown';
import { findChromium } from '../../standins/runtime/chromium';

/** Bundles the script of the page (page.tsx). */
export async function buildFeedPage(): Promise<string> {
  const made = await rolldown({
    input: 'tests/feed/page.tsx',
    platform: 'browser',
    transform: { define: { 'process.env.NODE_ENV': '"production"' } },
  });
  const { output } = await made.generate({ format: 'iife' });
  await made.close();
  return output[0].code;
}

/** Opens the page in a browser, with the product's feed or with the plain list library. */
export async function openFeedPage(browser: Browser, code: string, list: 'ours' | 'bare' = 'ours'): Promise<Page> {
  const page = await browser.newPage({ viewport: { width: 760, height: 800 } });
  await page.setContent(
    `<title>${list}</title><body style="margin:0;font:15px sans-serif"><div id="root" style="display:flex;height:100vh"></div>`,
  );
  await page.addScriptTag({ content: code });
  return page;
}

export const openBrowser = (): Promise<Browser> => chromium.launch({ executablePath: findChromium(), args: ['--no-sandbox'] });

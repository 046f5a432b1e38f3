import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Browser, BrowserContextOptions } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { downloadPage } from '../desktop/scripts/download-page.js';
import { type RunningSite, startSite } from '../standins/site/server';
import { emptyState } from '../standins/site/state';
import { serveStatic } from '../standins/site/static';
import { openBrowser } from './feed/build';

const WINDOWS = 'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 Chrome/146.0.0.0 Safari/537.36';
const MAC = 'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/605.1.15 Version/19.0 Safari/605.1.15';
const PHONE = 'Mozilla/5.0 (iPhone; CPU iPhone OS 19_0 like Mac OS X) AppleWebKit/605.1.15 Version/19.0 Mobile/15E148 Safari/604.1';

const size = 123 * 1048576;
const files = {
  'T-2.3.1-mac-arm64.dmg': { size },
  'T-2.3.1-mac-arm64.zip': { size },
  'T-2.3.1-mac-x64.dmg': { size: size + 2 * 1048576 },
  'T-Setup-2.3.1.exe': { size: 1048576 * 98.4 },
};

let releases: string;
let site: RunningSite;
let browser: Browser;
beforeAll(async () => {
  releases = mkdtempSync(path.join(tmpdir(), 'tessarine-downloads-'));
  for (const [name, text] of Object.entries(downloadPage('2.3.1', files))) writeFileSync(path.join(releases, name), text);
  site = await startSite({ state: emptyState(), serve: serveStatic({ images: 'standins/site/images', releases }) });
  browser = await openBrowser();
});
afterAll(async () => {
  await browser?.close();
  await site?.close();
  rmSync(releases, { recursive: true });
});

async function visit(options: BrowserContextOptions, architecture?: string) {
  const context = await browser.newContext({ viewport: { width: 1000, height: 900 }, ...options });
  // The page reads the type of processor from `userAgentData`.
  const data = architecture && `{ getHighEntropyValues: async () => ({ architecture: '${architecture}' }) }`;
  await context.addInitScript(`Object.defineProperty(navigator, 'userAgentData', { value: ${data ?? 'undefined'} })`);
  const page = await context.newPage();
  const trouble: string[] = [];
  page.on('console', (message) => trouble.push(message.text()));
  page.on('requestfailed', (request) => trouble.push(request.url()));
  await page.goto(`http://127.0.0.1:${site.port}/desktop/`, { waitUntil: 'load' });
  return { page, trouble };
}

test.each([
  {
    who: 'Windows',
    agent: WINDOWS,
    locale: 'uk-UA',
    file: 'T-Setup-2.3.1.exe',
    hint: 'Windows · Windows 10 і 11 · 98 MB',
    steps: 'Windows',
  },
  {
    who: 'a Mac that hides its processor',
    agent: MAC,
    locale: 'en-GB',
    file: 'T-2.3.1-mac-arm64.dmg',
    hint: 'macOS · Apple Silicon: M1 and later · 123 MB',
    steps: 'macOS',
  },
  {
    who: 'an Intel Mac',
    agent: MAC,
    locale: 'ru',
    chip: 'x86',
    file: 'T-2.3.1-mac-x64.dmg',
    hint: 'macOS · Процесор Intel · 125 MB',
    steps: 'macOS',
  },
  { who: 'a phone', agent: PHONE, locale: 'de-DE', file: '#downloads', hint: 'Choose your system below.', steps: '' },
])('the download page offers $who the matching file', async ({ agent, locale, chip, file, hint, steps }) => {
  const { page, trouble } = await visit({ userAgent: agent, locale }, chip);
  const main = page.locator('#main');
  await expect.poll(() => main.getAttribute('href')).toMatch(new RegExp(`${file}$`));
  const parts = page.locator('#hint > *').filter({ visible: true });
  await expect.poll(async () => (await parts.allInnerTexts()).join(' · ')).toBe(hint);
  expect((await page.locator('details[open] summary').allInnerTexts()).join()).toBe(steps);
  // Violations of the content security policy would be in this list.
  expect(trouble).toEqual([]);
  await page.context().close();
});

/** Steps for tests with Instagram: Olena uses the app, and the simulator has four accounts that she can connect. */
import { chromium, type Browser } from 'playwright-core';
import { smallInstagram } from '../standins/instagram/fixture';
import { startInstagram } from '../standins/instagram/server';
import { findChromium } from '../standins/runtime/chromium';
import { type App, type AppOptions, startApp } from './app';
import { signIn, siteWithOlena } from './sign-in-steps';
import { button, waitForTextIn } from './team';

/** Everything is closed at the end of the test. */
export async function startShop(options: AppOptions = {}) {
  const site = await siteWithOlena();
  const instagram = await startInstagram({ state: smallInstagram(), site });
  const browser = await chromium.launch({ executablePath: findChromium(), args: ['--no-sandbox'] });
  const app = await startApp({
    site,
    platform: 'win32',
    size: { width: 1200, height: 800 },
    ...options,
    hosts: { ...instagram.hosts, ...options.hosts },
  });
  await signIn(app.page, site);
  return {
    site,
    instagram,
    app,
    /** The system's browser, in which Instagram asks for permission. */
    browser,
    async [Symbol.asyncDispose]() {
      await app[Symbol.asyncDispose]();
      await browser.close();
      await instagram.close();
      await site.close();
    },
  };
}

export const settingsCard = ({ page }: App) => page.getByTestId('settings-card');

export async function openAccounts(app: App): Promise<void> {
  if (!(await settingsCard(app).isVisible())) app.menu('Settings', 'Settings');
  await app.page.getByRole('tab', { name: 'Instagram', exact: true }).click();
}

/** Clicks "Continue in the browser" and chooses an answer on Instagram's page. */
export async function allowInBrowser(app: App, browser: Browser, choice: string): Promise<void> {
  await button(settingsCard(app), 'Continue in the browser').click();
  (await app.boxes.next()).answer('Open');
  const { url } = await app.links.next();
  const tab = await browser.newPage();
  await tab.goto(url);
  await tab.getByRole('button', { name: choice }).click();
  await tab.getByText(/You can (go back|close)/).waitFor();
  await tab.close();
}

export async function connect(app: App, browser: Browser, username: string): Promise<void> {
  await openAccounts(app);
  await button(settingsCard(app), 'Connect a business account').click();
  await allowInBrowser(app, browser, `Continue as ${username}`);
  await waitForTextIn(settingsCard(app), `@${username}`);
}

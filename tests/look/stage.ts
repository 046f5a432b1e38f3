import { deserialize, serialize } from 'node:v8';
import type { Locale } from '../../mobile/src/i18n';
import { demoInstagram } from '../../standins/instagram/demo';
import { startInstagram } from '../../standins/instagram/server';
import { demoState } from '../../standins/site/demo';
import { startSite } from '../../standins/site/server';
import type { State } from '../../standins/site/state';
import { SITE, startApp } from '../app';
import { type Home, listHome, type Screen, touchIdHome, unlocked } from './steps';
import { telegramHome } from './telegram';

const HOMES = [telegramHome, listHome, touchIdHome];

/** The home that the way to a screen leads through; undefined for a screen that needs an app of its own. */
export function homeOf(screen: Screen): Home | undefined {
  if (screen.build || screen.instagram || screen.alone) return undefined;
  return HOMES.find(({ app, way }) => way.every((step, at) => screen.steps?.[at] === step) && screen.app === app?.());
}

async function begin(locale: Locale, { site: prepare, app: options, build, instagram: withInstagram }: Screen) {
  const state = await demoState();
  // The site tells the page its user's language.
  for (const user of state.users.values()) user.locale = locale;
  const site = await startSite({ state, publicOrigin: `https://${SITE}` });
  prepare?.(site.control);
  const instagram = withInstagram ? await startInstagram({ state: await demoInstagram(site.now()), site }) : null;
  const hosts = instagram?.hosts ?? {};
  const app = await startApp({ site, hosts, locale, platform: 'darwin', ...options, ...(build && { main: await build() }) });
  return {
    site,
    app,
    async close() {
      await app[Symbol.asyncDispose]();
      await instagram?.close();
      await site.close();
    },
  };
}
export type Stage = Awaited<ReturnType<typeof begin>>;

/** A screen in an app of its own. */
export async function onStage(locale: Locale, screen: Screen, show: (stage: Stage) => Promise<void>): Promise<void> {
  const stage = await begin(locale, screen);
  try {
    for (const step of screen.steps ?? []) await step(stage.app, stage.site.control);
    await show(stage);
  } finally {
    await stage.close();
  }
}

/** One signed-in app for many screens. Each finds everything as if it were the first. */
export async function atHome(locale: Locale, { app: options, way, back, keep, restore }: Home) {
  const stage = await begin(locale, { ...(options && { app: options() }) });
  const { app, site } = stage;
  const { page } = app;
  for (const step of way) await step(app, site.control);
  await keep?.(app);
  const kept = serialize(site.state);
  const stored = await page.evaluate(() => ({ ...localStorage }));
  const [width, height] = await page.evaluate(() => [innerWidth, innerHeight] as const);
  let isThere = true;

  async function goBack(screen: Screen) {
    await restore?.(app);
    await page.mouse.move(0, 0);
    await page.emulateMedia({ colorScheme: null, reducedMotion: null });
    await app.resize(width, height);
    site.control.reset(deserialize(kept) as State);
    screen.site?.(site.control);
    await page.evaluate((items) => {
      localStorage.clear();
      Object.assign(localStorage, items);
    }, stored);
    await page.reload();
    for (const step of [...unlocked, ...back]) await step(app, site.control);
  }
  return {
    async show(screen: Screen, draw: (stage: Stage) => Promise<void>): Promise<void> {
      if (!isThere || screen.site) await goBack(screen);
      isThere = false;
      for (const step of screen.steps!.slice(way.length)) await step(app, site.control);
      await draw(stage);
    },
    close: stage.close,
  };
}

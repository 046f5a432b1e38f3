import { deserialize, serialize } from 'node:v8';
import type { Locale } from '../../mobile/src/i18n';
import { demoInstagram } from '../../standins/instagram/demo';
import { startInstagram } from '../../standins/instagram/server';
import { demoState } from '../../standins/site/demo';
import { startSite } from '../../standins/site/server';
import type { State } from '../../standins/site/state';
import { startTeaShop, TEA_HOST } from '../../standins/telegram/tea-shop/server';
import { SITE, startApp } from '../app';
import { accountsHome } from './frame';
import { instagramHome } from './instagram';
import { doorHome, type StartingPoint, listHome, type Screen, touchIdHome } from './steps';
import { noTelegramHome, telegramHome } from './telegram';

/** The starting points from the most specific to the most general. */
const HOMES = [telegramHome, noTelegramHome, instagramHome, accountsHome, listHome, touchIdHome, doorHome];

/** Returns the starting point that the steps to a screen lead through. Undefined for a screen that needs its own app. */
export function startingPointOf(screen: Screen): StartingPoint | undefined {
  if (screen.alone) return undefined;
  return HOMES.find(
    ({ app, way, build, instagram }) =>
      build === screen.build &&
      instagram === screen.instagram &&
      way.every((step, at) => screen.steps?.[at] === step) &&
      screen.app === app?.(),
  );
}

async function begin(locale: Locale, { site: prepare, app: options, build, instagram: withInstagram }: Screen) {
  const state = await demoState();
  // The server tells the page the language of its user.
  for (const user of state.users.values()) user.locale = locale;
  const site = await startSite({ state, publicOrigin: `https://${SITE}` });
  prepare?.(site.control);
  const instagram = withInstagram ? await startInstagram({ state: await demoInstagram(site.now()), site }) : null;
  const shop = await startTeaShop();
  const hosts = { ...instagram?.hosts, [TEA_HOST]: shop.port };
  const app = await startApp({
    site,
    hosts,
    locale,
    platform: 'darwin',
    lessMotion: true,
    ...options,
    ...(build && { main: await build() }),
  });
  return {
    site,
    app,
    instagram,
    async close() {
      await app[Symbol.asyncDispose]();
      shop.close();
      await instagram?.close();
      await site.close();
    },
  };
}
export type Stage = Awaited<ReturnType<typeof begin>>;

/** Shows a screen in its own app. */
export async function startAlone(locale: Locale, screen: Screen, show: (stage: Stage) => Promise<void>): Promise<void> {
  const stage = await begin(locale, screen);
  try {
    for (const step of screen.steps ?? []) await step(stage.app, stage.site.control);
    await show(stage);
  } finally {
    await stage.close();
  }
}

/** Starts one app for all screens with this starting point. Each of them finds the app as if it were the first. */
export async function startShared(locale: Locale, { app: options, way, back, keep, restore, ...home }: StartingPoint) {
  const stage = await begin(locale, { ...home, ...(options && { app: options() }) });
  const { app, site, instagram } = stage;
  for (const step of way) await step(app, site.control);
  await keep?.(app);
  const kept = serialize([site.state, instagram?.state]);
  const stored = await app.page.evaluate(() => ({ ...localStorage }));
  const [width, height] = await app.page.evaluate(() => [innerWidth, innerHeight] as const);
  /** The points from which the next screen can start: the steps `by` lead the app to the end of the steps `to`. */
  let places: NonNullable<Screen['undo']> = [{ to: way, by: [] }];

  async function goBack(screen: Screen) {
    await restore?.(app);
    await app.page.mouse.move(0, 0);
    const [state, atInstagram] = deserialize(kept) as [State, object | undefined];
    site.control.reset(state);
    if (instagram) Object.assign(instagram.state, atInstagram);
    screen.site?.(site.control);
    await app.page.evaluate((items) => {
      localStorage.clear();
      Object.assign(localStorage, items);
    }, stored);
    await app.page.reload();
    // These steps fail if the screen has prepared a server that doesn't answer. Only screens before the sign-in do so.
    if (way.length || !screen.site) for (const step of back) await step(app, site.control);
  }
  return {
    async show(screen: Screen, draw: (stage: Stage) => Promise<void>): Promise<void> {
      const steps = screen.steps ?? [];
      const start = screen.site ? undefined : places.find(({ to }) => to.every((step, at) => step === steps[at]));
      places = [];
      await app.page.emulateMedia({ colorScheme: null });
      await app.resize(width, height);
      if (!start) await goBack(screen);
      for (const step of [...(start?.by ?? []), ...steps.slice((start?.to ?? way).length)]) await step(app, site.control);
      await draw(stage);
      if (!screen.site && !screen.resized) places = [{ to: steps, by: [] }, ...(screen.undo ?? [])];
    },
    close: stage.close,
  };
}

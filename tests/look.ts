import { once } from 'node:events';
import { mkdirSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { isMainThread, Worker, workerData } from 'node:worker_threads';
import { type Locale, setLocale } from '../mobile/src/i18n';
import { demoInstagram } from '../standins/instagram/demo';
import { startInstagram } from '../standins/instagram/server';
import { demoState } from '../standins/site/demo';
import { startSite } from '../standins/site/server';
import { SITE, startApp } from './app';
import { callScreens } from './look/calls';
import { signInScreens } from './look/sign-in';
import { frameScreens } from './look/frame';
import { chatScreens } from './look/chat';
import { groupsScreens } from './look/groups';
import { filesScreens } from './look/files';
import { instagramScreens } from './look/instagram';
import { voiceScreens } from './look/voice';
import { secretsScreens } from './look/secrets';
import { telegramScreens } from './look/telegram';
import type { Screen } from './look/steps';

/** Every screen that `npm run look` can draw, by name. */
export const screens: Record<string, Screen> = {
  ...signInScreens,
  ...frameScreens,
  ...chatScreens,
  ...groupsScreens,
  ...filesScreens,
  ...voiceScreens,
  ...secretsScreens,
  ...instagramScreens,
  ...callScreens,
  ...telegramScreens,
};

interface Wish {
  names: readonly string[];
  widths: readonly number[];
  height: number;
  themes: readonly ('light' | 'dark')[];
  languages: readonly Locale[];
}

async function draw(name: string, locale: Locale, { widths, height, themes }: Wish, folder: string) {
  const { site: prepare, app: options, build, instagram: withInstagram, steps = [], resized = [] } = screens[name]!;
  const state = await demoState();
  // The site tells the page its user's language.
  for (const user of state.users.values()) user.locale = locale;
  const site = await startSite({ state, publicOrigin: `https://${SITE}` });
  prepare?.(site.control);
  const instagram = withInstagram ? await startInstagram({ state: await demoInstagram(site.now()), site }) : null;
  const hosts = instagram?.hosts ?? {};
  const app = await startApp({ site, hosts, locale, platform: 'darwin', ...options, ...(build && { main: await build() }) });
  try {
    for (const step of steps) await step(app, site.control);
    for (const width of widths)
      for (const colorScheme of themes) {
        await app.resize(width, height);
        for (const step of resized) await step(app, site.control);
        await app.page.emulateMedia({ colorScheme, reducedMotion: 'reduce' });
        await app.page.screenshot({ path: `${folder}/${name}-${width}-${colorScheme}-${locale}.png`, animations: 'disabled' });
      }
  } finally {
    await app[Symbol.asyncDispose]();
    await instagram?.close();
    await site.close();
  }
}

interface Share {
  wish: Wish;
  folder: string;
  /** How many screens have been taken by now, by all drawers together. */
  taken: Int32Array<SharedArrayBuffer>;
}

async function drawShare({ wish, folder, taken }: Share): Promise<void> {
  const all = wish.languages.flatMap((locale) => wish.names.map((name) => ({ name, locale })));
  for (let next; (next = all[Atomics.add(taken, 0, 1)]);) {
    setLocale(next.locale);
    try {
      await draw(next.name, next.locale, wish, folder);
      console.log(`${next.name} (${next.locale})`);
    } catch (failure) {
      // The others are drawn all the same.
      console.error(`${next.name} (${next.locale}) failed:`, failure);
      process.exitCode = 1;
    }
  }
}

/** Draws screens into the folder, each as "name-width-theme-language.png". Yields whether all of them came about. */
export async function look(wish: Wish, folder: string): Promise<boolean> {
  mkdirSync(folder, { recursive: true });
  // Sealed once here, then read from the cache by each app's site.
  await demoState();
  const share: Share = { wish, folder, taken: new Int32Array(new SharedArrayBuffer(4)) };
  // A site and the test's own part of an app keep a thread busy too.
  const drawers = Array.from({ length: Math.min(availableParallelism(), wish.names.length * wish.languages.length) }, async () => {
    const [code] = (await once(new Worker(new URL(import.meta.url), { workerData: share }), 'exit')) as [number];
    return code === 0;
  });
  return (await Promise.all(drawers)).every(Boolean);
}

if (!isMainThread) await drawShare(workerData as Share);

import { mkdirSync } from 'node:fs';
import { type Locale, setLocale } from '../mobile/src/i18n';
import { demoState } from '../standins/site/demo';
import { startSite } from '../standins/site/server';
import { SITE, startApp } from './app';
import { callScreens } from './look/calls';
import { signInScreens } from './look/sign-in';
import { frameScreens } from './look/frame';
import { chatScreens } from './look/chat';
import { groupsScreens } from './look/groups';
import { filesScreens } from './look/files';
import { voiceScreens } from './look/voice';
import { secretsScreens } from './look/secrets';
import { telegramScreens } from './look/telegram';
import type { Screen } from './look/steps';

/** Each is an app with a browser of its own. */
const AT_ONCE = 3;

/** Every screen that `npm run look` can draw, by name. */
export const screens: Record<string, Screen> = {
  ...signInScreens,
  ...frameScreens,
  ...chatScreens,
  ...groupsScreens,
  ...filesScreens,
  ...voiceScreens,
  ...secretsScreens,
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
  const { site: prepare, app: options, build, steps = [], resized = [] } = screens[name]!;
  const state = await demoState();
  // The site tells the page its user's language.
  for (const user of state.users.values()) user.locale = locale;
  const site = await startSite({ state, publicOrigin: `https://${SITE}` });
  prepare?.(site.control);
  const app = await startApp({ site, locale, platform: 'darwin', ...options, ...(build && { main: await build() }) });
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
    await site.close();
  }
}

/** Draws screens into the folder, each as "name-width-theme-language.png". */
export async function look(wish: Wish, folder: string) {
  mkdirSync(folder, { recursive: true });
  // Sealed once here, then read from the cache by each app's site.
  await demoState();
  for (const locale of wish.languages) {
    setLocale(locale);
    const left = [...wish.names];
    const drawer = async () => {
      for (let name = left.shift(); name !== undefined; name = left.shift()) {
        await draw(name, locale, wish, folder);
        console.log(`${name} (${locale})`);
      }
    };
    await Promise.all(Array.from({ length: AT_ONCE }, drawer));
  }
}

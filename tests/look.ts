import { once } from 'node:events';
import { mkdirSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { isMainThread, Worker, workerData } from 'node:worker_threads';
import { type Locale, setLocale } from '../mobile/src/i18n';
import { demoState } from '../standins/site/demo';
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
import { camera } from './look/picture';
import { startShared, startingPointOf, startAlone, type Stage } from './look/stage';
import type { Screen } from './look/steps';

/** All screens of which `npm run look` can take screenshots, by name. */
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

interface LookOptions {
  names: readonly string[];
  widths: readonly number[];
  height: number;
  themes: readonly ('light' | 'dark')[];
  languages: readonly Locale[];
}

/** Returns a function that takes screenshots of a screen in every size and theme. */
const taker =
  (name: string, locale: Locale, { widths, height, themes }: LookOptions, folder: string) =>
  async ({ app, site }: Stage): Promise<void> => {
    const { take, close } = await camera(app.page);
    for (const width of widths)
      for (const colorScheme of themes) {
        await app.resize(width, height);
        for (const step of screens[name]!.resized ?? []) await step(app, site.control);
        await app.page.emulateMedia({ colorScheme });
        await take(`${folder}/${name}-${width}-${colorScheme}-${locale}.png`);
      }
    await close();
  };

/** Screens of which one worker takes screenshots, one after the other. Screens with a common starting point share one app. */
interface ScreenGroup {
  locale: Locale;
  names: readonly string[];
}
/** Enough screens that signing in takes little of the time, and few enough that all workers end at about the same time. */
const WALK = 8;

/** The longest come first, so that no worker is left with a long one at the end. */
function walks({ names, languages }: LookOptions): readonly ScreenGroup[] {
  const homes = new Set(names.map((name) => startingPointOf(screens[name]!)));
  const parts = [...homes].flatMap((home) => {
    const all = names.filter((name) => startingPointOf(screens[name]!) === home);
    const length = home ? WALK : 1;
    return Array.from({ length: Math.ceil(all.length / length) }, (_, at) => all.slice(at * length, (at + 1) * length));
  });
  return parts
    .flatMap((part) => languages.map((locale) => ({ locale, names: part })))
    .sort((one, other) => other.names.length - one.names.length);
}

interface Share {
  wish: LookOptions;
  folder: string;
  /** Shared by all workers: the index of the next group of screens to start. */
  taken: Int32Array<SharedArrayBuffer>;
}

async function drawWalk({ locale, names }: ScreenGroup, { wish, folder }: Share): Promise<void> {
  setLocale(locale);
  let home: Awaited<ReturnType<typeof startShared>> | null = null;
  for (const name of names) {
    const screen = screens[name]!;
    const take = taker(name, locale, wish, folder);
    const place = startingPointOf(screen);
    try {
      if (place) await (home ??= await startShared(locale, place)).show(screen, take);
      else await startAlone(locale, screen, take);
      console.log(`${name} (${locale})`);
    } catch (failure) {
      // Continue with the other screens.
      console.error(`${name} (${locale}) failed:`, failure);
      process.exitCode = 1;
      await home?.close().catch(() => {});
      home = null;
    }
  }
  await home?.close();
}

async function drawShare(share: Share): Promise<void> {
  const all = walks(share.wish);
  for (let next; (next = all[Atomics.add(share.taken, 0, 1)]);) await drawWalk(next, share);
}

/** Saves screenshots of the screens in the folder, each as "name-width-theme-language.png". Returns whether all of them succeeded. */
export async function look(wish: LookOptions, folder: string): Promise<boolean> {
  mkdirSync(folder, { recursive: true });
  // Encrypt the demo data once. Each app's server then reads them from the cache.
  await demoState();
  // Start one worker per core, not more: each also runs a server and the test's side of an app.
  const complete = await draw({ ...wish, names: wish.names.filter((name) => !screens[name]!.video) }, folder, availableParallelism());
  // With other screens beside it, the video of a call arrives too late.
  return (await draw({ ...wish, names: wish.names.filter((name) => screens[name]!.video) }, folder, 1)) && complete;
}

async function draw(wish: LookOptions, folder: string, most: number): Promise<boolean> {
  const share: Share = { wish, folder, taken: new Int32Array(new SharedArrayBuffer(4)) };
  const drawers = Array.from({ length: Math.min(most, wish.names.length * wish.languages.length) }, async () => {
    const [code] = (await once(new Worker(new URL(import.meta.url), { workerData: share }), 'exit')) as [number];
    return code === 0;
  });
  return (await Promise.all(drawers)).every(Boolean);
}

if (!isMainThread) await drawShare(workerData as Share);

import { cp, mkdir, readdir, writeFile } from 'node:fs/promises';
import { startApp, type App } from '../app';
import { waitForMainWindow, PASSWORD, press, waitForText, signIn, siteWithOlena } from '../sign-in-steps';
import { type Bench, type Measured, median, timed } from './bench';

const RUNS = 5;

/** The time from the click until the window is open, measured in the page. */
const unlocking = (app: App): Promise<number> =>
  app.page.evaluate(
    () =>
      new Promise<number>((resolve) => {
        const start = performance.now();
        new MutationObserver((_changes, observer) => {
          if (!document.querySelector('[data-testid="desktop-shell"]')) return;
          observer.disconnect();
          resolve(performance.now() - start);
        }).observe(document.body, { childList: true, subtree: true });
        document.querySelector<HTMLElement>('[aria-label="Unlock"]')?.click();
      }),
  );

/** The time of the key derivation alone, with the page's own code. libsodium is loaded before the measurement. */
const deriving = (app: App, worker: string): Promise<number> =>
  app.page.evaluate(async (address) => {
    const bare = new Worker(address, { type: 'module' });
    const ask = (opslimit: number, memlimit: number) =>
      new Promise<void>((resolve, reject) => {
        bare.onmessage = ({ data }) => (data.key ? resolve() : reject(new Error(data.failure)));
        bare.postMessage({ password: new Uint8Array(19), salt: new Uint8Array(16), opslimit, memlimit });
      });
    await ask(1, 8192);
    const start = performance.now();
    await ask(3, 256 * 1024 * 1024);
    bare.terminate();
    return performance.now() - start;
  }, worker);

/** Builds the product's shell with an almost empty page. Returns its main script. */
async function shellWithEmptyPage(): Promise<string> {
  const folder = '.cache/bench/empty';
  await mkdir(`${folder}/renderer`, { recursive: true });
  await cp('desktop/shell', `${folder}/dist`, { recursive: true });
  await writeFile(`${folder}/renderer/index.html`, '<!doctype html><p>Empty</p>');
  return `${folder}/dist/main.cjs`;
}

/** Starts the app again. Returns the time until the text is on screen. */
async function starting(app: App, text: string): Promise<number> {
  await app.quit();
  return timed(async () => {
    await app.start();
    await waitForText(app.page, text);
  });
}

/** Runs a benchmark after a first sign-in. No `using` in benchmarks: for Node 20 it needs a helper that their bundle doesn't have. */
async function withOlena(run: (app: App) => Promise<Measured>): Promise<Measured> {
  const site = await siteWithOlena();
  const app = await startApp({ site });
  try {
    await signIn(app.page, site);
    return await run(app);
  } finally {
    await app[Symbol.asyncDispose]();
    await site.close();
  }
}

async function unlockBesideArgon2(app: App): Promise<Measured> {
  const worker = (await readdir('desktop/renderer/assets')).find((name) => name.startsWith('argon2-worker'));
  const unlocks: number[] = [];
  const bare: number[] = [];
  for (let run = 0; run < RUNS; run++) {
    app.lockScreen();
    await app.page.getByLabel('Password').pressSequentially(PASSWORD, { delay: 20 });
    unlocks.push(await unlocking(app));
    await waitForMainWindow(app.page);
    bare.push(await deriving(app, `/assets/${worker}`));
  }
  return { figure: median(unlocks), limit: median(bare) + 100, unit: 'ms' };
}

/** Enters a wrong password: the key is derived as usual, but no window is drawn afterwards. Returns the longest frame. */
async function longestFrame({ page }: App): Promise<number> {
  await page.getByLabel('Password').fill('a wrong password');
  const watching = await page.evaluateHandle(() => {
    const seen = { longest: 0, on: true };
    let last = performance.now();
    const frame = (now: number) => {
      seen.longest = Math.max(seen.longest, now - last);
      last = now;
      if (seen.on) requestAnimationFrame(frame);
    };
    requestAnimationFrame(frame);
    return seen;
  });
  await press(page, 'Unlock');
  await page.locator('[aria-busy]').waitFor();
  await waitForText(page, 'This password does not open your key.');
  return watching.evaluate((seen) => Object.assign(seen, { on: false }).longest);
}

async function framesWhileDeriving(app: App): Promise<Measured> {
  app.lockScreen();
  await waitForText(app.page, 'Unlock your messages');
  const frames: number[] = [];
  for (let run = 0; run < RUNS; run++) frames.push(await longestFrame(app));
  return { figure: Math.max(...frames), limit: 50, unit: 'ms' };
}

async function startBesideEmptyPage(app: App): Promise<Measured> {
  const empty = await startApp({ main: await shellWithEmptyPage() });
  const starts: number[] = [];
  const bare: number[] = [];
  try {
    for (let run = 0; run < RUNS; run++) {
      starts.push(await starting(app, 'Unlock your messages'));
      bare.push(await starting(empty, 'Empty'));
    }
  } finally {
    await empty[Symbol.asyncDispose]();
  }
  return { figure: median(starts), limit: 2 * median(bare), unit: 'ms' };
}

export const benches: Bench[] = [
  { name: 'session: unlock beside a bare Argon2id and 100 ms', run: () => withOlena(unlockBesideArgon2) },
  { name: 'session: longest frame while a key is derived', run: () => withOlena(framesWhileDeriving) },
  { name: 'session: start to the lock screen beside two empty pages', run: () => withOlena(startBesideEmptyPage) },
];

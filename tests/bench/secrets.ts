import { randomBytes } from 'node:crypto';
import { readdir } from 'node:fs/promises';
import type { Page } from 'playwright-core';
import { keyRecord } from '../../standins/site/fixture';
import { startApp } from '../app';
import { colleagueAt, PASSWORD, press, signIn, siteWithOlena } from '../sign-in-steps';
import type { Bench } from './bench';

const PEOPLE = 20;

/** The time from the click until the password is on screen, and the longest frame meanwhile. */
const sending = (page: Page) =>
  page.evaluate(
    () =>
      new Promise<{ time: number; frame: number }>((resolve) => {
        const start = performance.now();
        let [last, frame] = [start, 0];
        const watch = () => {
          const now = performance.now();
          [last, frame] = [now, Math.max(frame, now - last)];
          if (document.querySelector('[aria-label="Copy the password"]')) resolve({ time: now - start, frame });
          else requestAnimationFrame(watch);
        };
        document.querySelector<HTMLElement>('[aria-label="Encrypt and send"]')!.click();
        watch();
      }),
  );

/** The time of the key derivations alone, in one worker with the page's own code. libsodium is loaded before the measurement. */
async function deriving(page: Page, times: number): Promise<number> {
  const worker = (await readdir('desktop/renderer/assets')).find((name) => name.startsWith('argon2-worker'));
  return page.evaluate(
    async ([address, count]) => {
      const bare = new Worker(address, { type: 'module' });
      const ask = (opslimit: number, memlimit: number) =>
        new Promise<void>((resolve, reject) => {
          bare.onmessage = ({ data }) => (data.key ? resolve() : reject(new Error(data.failure)));
          bare.postMessage({ password: new Uint8Array(20), salt: new Uint8Array(16), opslimit, memlimit });
        });
      await ask(1, 8192);
      const start = performance.now();
      for (let at = 0; at < count; at++) await ask(3, 256 * 1024 * 1024);
      bare.terminate();
      return performance.now() - start;
    },
    [`/assets/${worker}`, times] as const,
  );
}

async function measure() {
  const site = await siteWithOlena();
  const app = await startApp({ site });
  const { page } = app;
  try {
    await signIn(page, site);
    const { control } = site;
    const others = Array.from({ length: PEOPLE - 1 }, (_, at) => `person${at}`);
    for (const login of others)
      control.addUser({ login, name: login, password: PASSWORD, key: { ...keyRecord, public_key: randomBytes(32).toString('base64') } });
    const second_factor = { secret: 'ABCDEFGH', confirmed: true, last_step: 0 };
    control.addUser({ login: 'marcus', name: 'Marcus', password: PASSWORD, second_factor });
    const marcus = await colleagueAt(site, 'marcus');
    await marcus.newGroup('Everybody', ['olena', ...others]);
    marcus.close();
    await page.getByTestId('chat-list').getByText('Everybody').click();
    await press(page, 'Attach');
    await page.getByRole('menuitem', { name: 'Secret' }).click();
    await page.getByLabel('Secret text').fill('The safe: 31, 7, 22');
    await press(page, 'Generate');
    // Measure half of the derivations before and half afterwards: a machine that gets busier then slows both figures.
    const before = await deriving(page, PEOPLE / 2);
    const sent = await sending(page);
    if (site.state.secrets.size !== PEOPLE) throw new Error(`The site has ${site.state.secrets.size} copies.`);
    return { ...sent, bare: before + (await deriving(page, PEOPLE / 2)) };
  } finally {
    await app[Symbol.asyncDispose]();
    await site.close();
  }
}

let measured: ReturnType<typeof measure> | undefined;
const once = () => (measured ??= measure());

export const benches: Bench[] = [
  {
    name: 'secret for 20 people beside 20 bare Argon2id',
    run: () => once().then(({ time, bare }) => ({ figure: time, limit: 0.5 * bare, unit: 'ms' })),
  },
  { name: 'secret for 20 people: longest frame', run: () => once().then(({ frame }) => ({ figure: frame, limit: 50, unit: 'ms' })) },
];

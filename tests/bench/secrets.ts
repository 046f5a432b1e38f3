import { randomBytes } from 'node:crypto';
import { readdir } from 'node:fs/promises';
import type { Page } from 'playwright-core';
import { Colleague } from '../../standins/site/colleague';
import { keyRecord } from '../../standins/site/fixture';
import { startApp } from '../app';
import { PASSWORD, press, signIn, siteWithOlena } from '../person';
import type { Bench } from './bench';

const PEOPLE = 20;

/** From the press of the button to the password on the screen, and the longest that the window stood still meanwhile. */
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

interface Bare {
  /** What the system takes to hand each worker its 256 MB: a tenth of a second, or several on a virtual machine. */
  memory: number;
  time: number;
  frame: number;
}

/** The derivations alone, `each` in every one of so many workers of the page's own engine. */
async function deriving(page: Page, workers: number, each: number): Promise<Bare> {
  const worker = (await readdir('desktop/renderer/assets')).find((name) => name.startsWith('argon2-worker'));
  return page.evaluate(
    async ([address, count, times]) => {
      const bare = Array.from({ length: count }, () => new Worker(address, { type: 'module' }));
      const run = async (opslimit: number, memlimit: number) => {
        const start = performance.now();
        const task = { password: new Uint8Array(20), salt: new Uint8Array(16), opslimit, memlimit };
        const ask = (one: Worker) =>
          new Promise<void>((resolve, reject) => {
            one.onmessage = ({ data }) => (data.key ? resolve() : reject(new Error(data.failure)));
            one.postMessage(task);
          });
        await Promise.all(bare.map(ask));
        return performance.now() - start;
      };
      // Loads the library.
      await run(1, 8192);
      const first = await run(3, 256 * 1024 * 1024);
      const start = performance.now();
      let [last, frame, over] = [start, 0, false];
      const watch = () => {
        const now = performance.now();
        [last, frame] = [now, Math.max(frame, now - last)];
        if (!over) requestAnimationFrame(watch);
      };
      watch();
      for (let at = 0; at < times; at++) await run(3, 256 * 1024 * 1024);
      over = true;
      for (const one of bare) one.terminate();
      const time = performance.now() - start;
      return { memory: Math.max(0, first - time / times), time, frame };
    },
    [`/assets/${worker}`, workers, each] as const,
  );
}

async function measure() {
  const site = await siteWithOlena();
  const app = await startApp({ site });
  const { page } = app;
  try {
    await signIn(page, site);
    const { port, publicOrigin, control } = site;
    const others = Array.from({ length: PEOPLE - 1 }, (_, at) => `person${at}`);
    for (const login of others)
      control.addUser({ login, name: login, password: PASSWORD, key: { ...keyRecord, public_key: randomBytes(32).toString('base64') } });
    const second_factor = { secret: 'ABCDEFGH', confirmed: true, last_step: 0 };
    control.addUser({ login: 'marcus', name: 'Marcus', password: PASSWORD, second_factor });
    const marcus = await Colleague.signIn({ port, publicOrigin, login: 'marcus', password: PASSWORD, code: () => control.code('marcus') });
    await marcus.newGroup('Everybody', ['olena', ...others]);
    marcus.close();
    await page.getByTestId('chat-list').getByText('Everybody').click();
    await press(page, 'Attach');
    await page.getByRole('menuitem', { name: 'Secret' }).click();
    await page.getByLabel('Secret text').fill('The safe: 31, 7, 22');
    await press(page, 'Generate');
    // Half before and half after, so that a machine that gets busier slows both.
    const before = await deriving(page, 1, PEOPLE / 2);
    const sent = await sending(page);
    if (site.state.secrets.size !== PEOPLE) throw new Error(`The site has ${site.state.secrets.size} copies.`);
    const after = await deriving(page, 1, PEOPLE / 2);
    // The app's three workers are new too.
    const { memory } = await deriving(page, 3, 2);
    return { time: sent.time - memory, frame: sent.frame, bare: before.time + after.time, late: Math.max(before.frame, after.frame) };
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
  {
    name: 'secret for 20 people: longest frame',
    // The page that only watches the bare derivations has frames as late as the machine is busy.
    run: () => once().then(({ frame, late }) => ({ figure: frame, limit: Math.max(50, 1.5 * late), unit: 'ms' })),
  },
];

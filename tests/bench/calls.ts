import type { Page } from 'playwright-core';
import { Colleague } from '../../standins/site/colleague';
import { newKeyRecord } from '../../standins/site/demo/seal';
import { type RunningSite, startSite } from '../../standins/site/server';
import { addUser, emptyState } from '../../standins/site/state';
import { type App, startApp } from '../app';
import { PASSWORD, press, signIn } from '../person';
import { type Bench, type Measured, median } from './bench';

const RUNS = 5;

/** When the call's clock first runs in this window. */
const connected = (page: Page): Promise<number> =>
  page.evaluate(async () => {
    const runs = () => /^\d+:\d\d$/.test(document.querySelector('[data-testid=call] [aria-live]')?.textContent ?? '');
    while (!runs()) await new Promise((done) => setTimeout(done, 5));
    return Date.now();
  });
const accept = (page: Page): Promise<number> =>
  page.evaluate(() => {
    document.querySelector<HTMLElement>('[data-testid=call] [aria-label=Answer]')!.click();
    return Date.now();
  });

async function oneCall({ control }: RunningSite, caller: Page, called: Page, polling: boolean): Promise<number> {
  await press(caller, 'Call');
  await called.getByRole('button', { name: 'Answer', exact: true }).waitFor();
  control.realtime({ mute: polling });
  const both = Promise.all([connected(caller), connected(called)]);
  const began = await accept(called);
  const taken = Math.max(...(await both)) - began;
  control.realtime({ mute: false });
  await press(caller, 'End the call');
  await Promise.all([caller, called].map((page) => page.getByTestId('call').waitFor({ state: 'detached' })));
  return taken;
}

async function talking(polling: boolean): Promise<number[]> {
  const state = emptyState();
  for (const name of ['Olena', 'Marcus']) {
    const user = addUser(state, { login: name.toLowerCase(), name, password: PASSWORD });
    user.key = await newKeyRecord(user.id, PASSWORD);
  }
  const site = await startSite({ state });
  const apps: App[] = [];
  try {
    const olena = await Colleague.signIn({ ...site, login: 'olena', password: PASSWORD, code: () => site.control.code('olena') });
    await olena.newDirect('marcus');
    olena.close();
    for (const login of ['olena', 'marcus']) {
      const app = await startApp({ site });
      apps.push(app);
      await signIn(app.page, site, login);
      while (!site.control.listens(login)) await new Promise((done) => setTimeout(done, 50));
    }
    const [caller, called] = apps.map(({ page }) => page) as [Page, Page];
    await caller.getByTestId('chat-list').getByText('Marcus').click();
    const times: number[] = [];
    for (let run = 0; run < RUNS; run++) times.push(await oneCall(site, caller, called, polling));
    return times;
  } finally {
    for (const app of apps) await app[Symbol.asyncDispose]();
    await site.close();
  }
}

const told = async (): Promise<Measured> => ({ figure: median(await talking(false)), limit: 1500, unit: 'ms' });
const asked = async (): Promise<Measured> => ({ figure: Math.max(...(await talking(true))), limit: 5000, unit: 'ms' });

export const benches: Bench[] = [
  { name: 'call: from "Answer" to talking', run: told },
  { name: 'call: the same without events, the slowest', run: asked },
];

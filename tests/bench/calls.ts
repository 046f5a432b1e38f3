import type { Page } from 'playwright-core';
import { demoState } from '../../standins/site/demo';
import { createIds } from '../../standins/site/ids';
import { addPastCall } from '../../standins/site/past-calls';
import { newKeyRecord } from '../../standins/site/demo/seal';
import { type RunningSite, startSite } from '../../standins/site/server';
import { addUser, emptyState } from '../../standins/site/state';
import { type App, SITE, startApp } from '../app';
import { chats } from '../look/steps';
import { colleagueAt, PASSWORD, press, signIn } from '../sign-in-steps';
import { type Bench, type Measured, median } from './bench';

const RUNS = 5;

/** Resolves to the time at which the call's timer starts in this window. */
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
    const olena = await colleagueAt(site, 'olena');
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

/** The time from the click until the rows are drawn, without the time of the request. */
const openingCalls = (page: Page, address: string): Promise<number> =>
  page.evaluate(async (url) => {
    const press = (label: string) => document.querySelector<HTMLElement>(`[aria-label="${label}"]`)!.click();
    const frame = () => new Promise((done) => requestAnimationFrame(() => setTimeout(done)));
    const pressed = performance.now();
    press('Calls');
    while (!document.querySelector('[data-testid=calls] [role=button]')) await new Promise((done) => setTimeout(done));
    await frame();
    const drawn = performance.now() - pressed;
    press('Back to the chats');
    await frame();
    type Request = (request: { method: string; url: string; headers: object }) => Promise<unknown>;
    const { request } = (window as unknown as { tessarine: { api: { request: Request } } }).tessarine.api;
    const asked = performance.now();
    await request({ method: 'GET', url, headers: {} });
    return drawn - (performance.now() - asked);
  }, address);

async function openHistory(): Promise<Measured> {
  const state = await demoState();
  const { id, members } = [...state.conversations.values()].find(({ type, members: two }) => type === 'direct' && two.has(1))!;
  const callee = [...members.keys()].find((member) => member !== 1)!;
  const [newId, now] = [createIds(), Math.floor(Date.now() / 1000)];
  for (let ago = 1000; ago > 0; ago--) {
    const started_at = now - 3600 * ago;
    addPastCall(state, {
      id: newId(started_at * 1000),
      chat_id: id,
      caller: 1,
      callee,
      video: false,
      outcome: 'answered',
      started_at,
      seconds: 60,
    });
  }
  const site = await startSite({ state, publicOrigin: `https://${SITE}` });
  const app = await startApp({ site, size: { width: 1440, height: 900 } });
  try {
    for (const step of chats) await step(app, site.control);
    const times: number[] = [];
    for (let run = 0; run < 9; run++) times.push(await openingCalls(app.page, `https://${SITE}/api/calls/history?page=1&per_page=50`));
    return { figure: median(times), limit: 150, unit: 'ms' };
  } finally {
    await app[Symbol.asyncDispose]();
    await site.close();
  }
}

const told = async (): Promise<Measured> => ({ figure: median(await talking(false)), limit: 1500, unit: 'ms' });
const asked = async (): Promise<Measured> => ({ figure: Math.max(...(await talking(true))), limit: 5000, unit: 'ms' });

export const benches: Bench[] = [
  { name: 'call: from "Answer" to talking', run: told },
  { name: 'call: the list of 1,000, without its request', run: openHistory },
  { name: 'call: from "Answer" to talking by polling, the slowest', run: asked },
];

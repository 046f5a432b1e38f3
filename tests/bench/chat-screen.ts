import type { Page } from 'playwright-core';
import type { Colleague } from '../../standins/site/colleague';
import { type RunningSite, startSite } from '../../standins/site/server';
import { addUser, emptyState } from '../../standins/site/state';
import { type App, SITE, startApp } from '../app';
import { colleagueAt, PASSWORD, signIn } from '../sign-in-steps';
import { type Bench, type Measured, median } from './bench';
import { sendLines, typeLine } from './writing';

const RUNS = 15;

interface World {
  site: RunningSite;
  app: App;
  page: Page;
  marcus: Colleague;
  chats: [id: string, other: string];
}

/** Runs a benchmark with Olena's app and two chats created by Marcus. No `using` in benchmarks: for Node 20 it needs a helper that their bundle doesn't have. */
async function withChats(run: (world: World) => Promise<Measured>): Promise<Measured> {
  const state = emptyState();
  for (const login of ['olena', 'marcus']) addUser(state, { login, name: login, password: PASSWORD });
  const site = await startSite({ state });
  const app = await startApp({ site });
  let marcus: Colleague | undefined;
  try {
    const { page } = app;
    await signIn(page, site, 'olena');
    marcus = await colleagueAt(site, 'marcus');
    const chats: World['chats'] = [await marcus.newGroup('Plans', ['olena']), await marcus.newGroup('Other', ['olena'])];
    for (const chat of chats)
      for (let at = 0; at < 60; at++) await marcus.say(chat, `Message ${at} of a chat that has **quite** a few of them`);
    await page.getByTestId('chat-list').getByText('Plans').click();
    await page.getByTestId('feed').getByText('Message 59').waitFor();
    return await run({ site, app, page, marcus, chats });
  } finally {
    marcus?.close();
    await app[Symbol.asyncDispose]();
    await site.close();
  }
}

/** The time from the click on its row until the chat's newest message is on screen. */
const opening = (page: Page, name: string): Promise<number> =>
  page.evaluate(async (title) => {
    const rows = [...document.querySelectorAll<HTMLElement>('[data-testid="chat-list"] [role="button"]')];
    const row = rows.find((each) => each.textContent?.includes(title))!;
    const start = performance.now();
    row.click();
    const there = () =>
      document.querySelector('[data-testid="chat-header"]')?.textContent?.includes(title) &&
      document.querySelector('[data-testid="feed"]')?.textContent?.includes('Message 59');
    while (!there()) await new Promise(requestAnimationFrame);
    return performance.now() - start;
  }, name);

/** The time of the requests that opening the chat makes, without processing the responses. */
const asking = (page: Page, host: string, id: string): Promise<number> =>
  page.evaluate(
    async ([site, chat]) => {
      type Request = (request: { method: string; url: string; headers: object }) => Promise<unknown>;
      const { request } = (window as unknown as { tessarine: { api: { request: Request } } }).tessarine.api;
      const start = performance.now();
      for (const path of ['', '/messages']) {
        await request({ method: 'GET', url: `https://${site}/api/conversations/${chat}${path}`, headers: { accept: 'application/json' } });
      }
      return performance.now() - start;
    },
    [host, id] as const,
  );

async function openChat({ page, chats }: World): Promise<Measured> {
  const opened: number[] = [];
  const asked: number[] = [];
  for (let run = 0; run < RUNS; run++) {
    const at = (run + 1) % 2;
    opened.push(await opening(page, at ? 'Other' : 'Plans'));
    asked.push(await asking(page, SITE, chats[at]!));
  }
  return { figure: median(opened) - median(asked), limit: 100, unit: 'ms' };
}

async function typeAmongMany({ site, page, chats: [id] }: World): Promise<Measured> {
  site.control.change({ page_size: 1000 });
  site.control.repeatMessages(id, 5000);
  // A search without a result loads the whole chat.
  await page.keyboard.press('Control+f');
  await page.keyboard.type('not to be found');
  await page.getByText('Nothing found').waitFor();
  await page.keyboard.press('Escape');
  const field = page.getByLabel('Message', { exact: true });
  await field.click();
  return typeLine(page);
}

async function deliver({ site, page }: World): Promise<Measured> {
  const other = await startApp({ site });
  try {
    await signIn(other.page, site, 'marcus');
    await other.page.getByTestId('chat-list').getByText('Plans').click();
    const field = other.page.getByLabel('Message', { exact: true });
    const times: number[] = [];
    for (let run = 0; run < RUNS; run++) {
      const text = `Do you read me, ${run}?`;
      await field.fill(text);
      const arrives = page.evaluate(async (wanted) => {
        while (!document.querySelector('[data-testid="feed"]')?.textContent?.includes(wanted)) await new Promise(requestAnimationFrame);
        return performance.timeOrigin + performance.now();
      }, text);
      const sent = await other.page.evaluate(() => {
        const now = performance.timeOrigin + performance.now();
        document.querySelector<HTMLElement>('[aria-label="Send"]')!.click();
        return now;
      });
      times.push((await arrives) - sent);
    }
    return { figure: median(times), limit: 150, unit: 'ms' };
  } finally {
    await other[Symbol.asyncDispose]();
  }
}

async function writeOverSlowLine({ site, page, chats: [id] }: World): Promise<Measured> {
  const field = page.getByLabel('Message', { exact: true });
  const { messages } = site.state.conversations.get(id)!;
  const before = messages.length;
  site.control.rule({ method: 'POST', path: '/messages$', delay: 500, times: 0 });
  const start = performance.now();
  for (let at = 0; at < 10; at++) {
    await field.fill(`Quickly, ${at}`);
    await page.keyboard.press('Enter');
  }
  while (messages.length < before + 10) await new Promise((done) => setTimeout(done, 5));
  return { figure: performance.now() - start, limit: 6000, unit: 'ms' };
}

/** The longest time for which the page is blocked while a text arrives and is drawn. */
async function standstill({ page, marcus, chats: [id] }: World, text: string): Promise<number> {
  const watch = await page.evaluateHandle(() => {
    const seen = { longest: 0, last: performance.now(), timer: 0 };
    seen.timer = window.setInterval(() => {
      seen.longest = Math.max(seen.longest, performance.now() - seen.last);
      seen.last = performance.now();
    });
    return seen;
  });
  const sent = await marcus.say(id, text);
  await page.waitForFunction((key) => document.querySelector(`[data-key="${key}"]`), sent);
  const longest = await watch.evaluate(async (seen) => {
    await new Promise((done) => setTimeout(done, 300));
    clearInterval(seen.timer);
    return seen.longest;
  });
  await marcus.delete(id, sent);
  await page.locator(`[data-key="${sent}"]`).getByText('Message deleted').waitFor();
  return longest;
}

/** Measures the worst text. The limit is 0.1 s, which people perceive as instant. */
async function hostileTexts(world: World): Promise<Measured> {
  const filled = ['**a ', '_a_ ', '||a|| ', '`a`', 'http://a.b ', 'a\n', '_a_\n'].map((unit) => unit.repeat(64_000 / unit.length));
  const figures: number[] = [];
  for (const text of [...filled, `https://a.example/${'_'.repeat(64_000)}x`]) {
    figures.push(median([await standstill(world, text), await standstill(world, text), await standstill(world, text)]));
  }
  return { figure: Math.max(...figures), limit: 100, unit: 'ms' };
}

export const benches: Bench[] = [
  { name: 'chat: open one of 50 rows, without its requests', run: () => withChats(openChat) },
  { name: 'chat: a key typed with 5,000 messages loaded', run: () => withChats(typeAmongMany) },
  { name: 'chat: from Enter to the own message', run: () => withChats(({ page }) => sendLines(page)) },
  { name: 'chat: ten texts over a line with 500 ms delay', run: () => withChats(writeOverSlowLine) },
  { name: 'chat: a message on the other screen', run: () => withChats(deliver) },
  { name: 'chat: standstill for 64,000 characters of markup', run: () => withChats(hostileTexts) },
];

import type { Page } from 'playwright-core';
import { tgRows } from '../../mobile/src/telegram/chat/entries';
import { make } from '../../standins/telegram/records';
import { startSite } from '../../standins/site/server';
import { addUser, emptyState } from '../../standins/site/state';
import { type App, startApp } from '../app';
import { PASSWORD, signIn } from '../sign-in-steps';
import { connect, runTelegramCommand, withTelegram } from '../telegram/simulated';
import { type Bench, type Measured, median, timed } from './bench';
import { sendLines, typeLine } from './writing';

const RUNS = 15;
const CHATS = [
  ['Mira Reed', 'he has *news*'],
  ['Hill walkers', "Engineer's secret"],
] as const;

/** The time from the click on its row until the chat's newest message is on screen. */
const opening = (page: Page, [title, newest]: (typeof CHATS)[number]): Promise<number> =>
  page.evaluate(
    async ([name, text]) => {
      const rows = [...document.querySelectorAll<HTMLElement>('[data-testid="chat-list"] [role="button"]')];
      const start = performance.now();
      rows.find((row) => row.textContent?.includes(name))!.click();
      while (!document.querySelector('[data-testid="feed"]')?.textContent?.includes(text)) await new Promise(requestAnimationFrame);
      return performance.now() - start;
    },
    [title, newest] as const,
  );

/** Runs a benchmark with Olena signed in and the Telegram account of Marcus connected. */
async function withTelegramOpen(run: (app: App) => Promise<Measured>): Promise<Measured> {
  const state = emptyState();
  addUser(state, { login: 'olena', name: 'Olena', password: PASSWORD });
  const site = await startSite({ state });
  const app = await startApp({ site, ...withTelegram('bench-telegram') });
  try {
    await signIn(app.page, site);
    await connect(app);
    await app.page.getByTestId('chat-list').getByText('Mira Reed', { exact: true }).first().waitFor();
    return await run(app);
  } finally {
    await app[Symbol.asyncDispose]();
    await site.close();
  }
}

async function open(app: App): Promise<Measured> {
  const times: number[] = [];
  for (let run = 0; run < RUNS; run++) {
    await runTelegramCommand(app, '/log');
    times.push(await opening(app.page, CHATS[run % 2]!));
    const pages = (await runTelegramCommand(app, '/log')).split('"getChatHistory"').length - 1;
    if (pages > 5) throw new Error(`${pages} pages were asked for.`);
  }
  return { figure: median(times), limit: 200, unit: 'ms' };
}

async function write(app: App, text: string): Promise<Page> {
  const { page } = app;
  await opening(page, CHATS[0]);
  const field = page.getByLabel('Message', { exact: true });
  await field.fill(text);
  await field.press('End');
  return page;
}

async function addPage(): Promise<Measured> {
  const text = make('messageText', { text: make('formattedText', { text: 'Are we there yet?' }) });
  const all = Array.from({ length: 5000 + 50 * RUNS }, (_, id) =>
    make('message', { id, date: 1_700_000_000 + 400 * id, sender_id: make('messageSenderUser', { user_id: id % 5 }), content: text }),
  );
  let rows = tgRows(all.slice(-5000));
  const times: number[] = [];
  for (let run = 1; run <= RUNS; run++) times.push(await timed(() => (rows = tgRows(all.slice(-5000 - 50 * run), rows))));
  return { figure: median(times), limit: 10, unit: 'ms' };
}

export const benches: Bench[] = [
  { name: 'open a Telegram chat', run: () => withTelegramOpen(open) },
  {
    name: 'a key typed into 10,000 characters for Telegram',
    run: () => withTelegramOpen(async (app) => typeLine(await write(app, 'A word or two. '.repeat(667)))),
  },
  { name: 'from Enter to the own Telegram message', run: () => withTelegramOpen(async (app) => sendLines(await write(app, ''))) },
  { name: '50 more Telegram messages in a window of 5,000', run: addPage },
];

import path from 'node:path';
import type { Page } from 'playwright-core';
import { findLibrary } from '../../desktop/src/tdlib/library';
import { demoLogins, demoState } from '../../standins/site/demo';
import { startSite } from '../../standins/site/server';
import { make } from '../../standins/telegram/records';
import { startApp, type App } from '../app';
import { press, signIn } from '../sign-in-steps';
import { withTelegram } from '../telegram/simulated';
import { type Bench, type Measured, median } from './bench';

const PASSWORD = demoLogins.find(({ login }) => login === 'marcus')!.password;
const RUNS = 15;
const CHATS = 5000;
const BATCH = 100;

/** Runs a benchmark in the settings for Telegram accounts, before the first account is added. */
async function withAccounts(
  env: Record<string, string> | undefined,
  prepare: (page: Page) => Promise<unknown>,
  run: (app: App) => Promise<Measured>,
) {
  const site = await startSite({ state: await demoState() });
  const telegram = withTelegram('bench-telegram');
  const app = await startApp({ site, ...telegram, ...(env && { env }), size: { width: 1000, height: 800 } });
  try {
    await prepare(app.page);
    await signIn(app.page, site, 'marcus', PASSWORD);
    await app.menu('Settings', 'Settings');
    await app.page.getByRole('tab', { name: 'Telegram accounts' }).click();
    await press(app.page, 'Continue');
    return await run(app);
  } finally {
    await app[Symbol.asyncDispose]();
    await site.close();
  }
}

const positions = (order: number) => [make('chatPosition', { list: make('chatListMain'), order: String(order) })];
const message = (id: number, text: string) =>
  make('message', {
    id,
    date: Math.floor(Date.now() / 1000) - 60,
    content: make('messageText', { text: make('formattedText', { text }) }),
  });
const chats = () =>
  Array.from({ length: CHATS }, (_, at) => {
    const last_message = message(at + 1, `Some words of an ordinary length, for chat ${at}.`);
    return make('updateNewChat', { chat: make('chat', { id: at + 1, title: `Person ${at}`, positions: positions(at + 1), last_message }) });
  });
/** Returns a new message for each of another hundred chats, from all parts of the list. */
const news = (run: number) =>
  Array.from({ length: BATCH }, (_, at) => {
    const order = CHATS * (run + 2) + at;
    const text = `Message ${run}.${at}`;
    return make('updateChatLastMessage', {
      chat_id: 1 + ((at * 49 + run * 7) % CHATS),
      last_message: message(order, text),
      positions: positions(order),
    });
  });

declare global {
  interface Window {
    /** Sends these updates to the page's only client, as the worker does. */
    tell(updates: readonly string[]): void;
  }
}

/** Replaces the Telegram library behind the page's port with a fake. That one signs in at once and has these chats. */
const playLibrary = (page: Page): Promise<void> =>
  page.evaluate(
    ([known, user]) => {
      const { port1, port2 } = new MessageChannel();
      window.tell = (updates) => {
        for (let at = 0; at < updates.length; at += 100) port2.postMessage({ t: 'batch', items: updates.slice(at, at + 100) });
      };
      const state = (name: string) =>
        JSON.stringify({
          '@type': 'updateAuthorizationState',
          '@client_id': 1,
          authorization_state: { '@type': `authorizationState${name}` },
        });
      port2.onmessage = ({ data }) => {
        if (data.t === 'create') port2.postMessage({ t: 'created', n: data.n, id: 1 });
        if (data.t === 'execute') port2.postMessage({ t: 'executed', n: data.n, json: '{"@type":"ok"}' });
        if (data.t !== 'send') return;
        const { '@type': type, '@extra': extra } = JSON.parse(data.json);
        const answer = type === 'getMe' ? user : type === 'loadChats' ? { '@type': 'error', code: 404, message: '' } : { '@type': 'ok' };
        window.tell([JSON.stringify({ ...answer, '@extra': extra, '@client_id': 1 })]);
        if (type === 'getAuthorizationState') window.tell([state('WaitTdlibParameters')]);
        if (type === 'setTdlibParameters') window.tell([state('Ready'), ...known]);
      };
      const replace = (event: MessageEvent) => {
        if (event.data?.tessarine !== 'tdlib-port') return;
        event.stopImmediatePropagation();
        window.removeEventListener('message', replace, true);
        window.postMessage({ tessarine: 'tdlib-port' }, location.origin, [port1]);
      };
      window.addEventListener('message', replace, true);
    },
    [chats().map((update) => JSON.stringify({ ...update, '@client_id': 1 })), make('user', { id: 1, first_name: 'Marcus' })] as const,
  );

/** The time from the updates on the port until the list's rows are laid out. */
const shown = (page: Page, updates: readonly string[], first: string): Promise<number> =>
  page.evaluate(
    async ([texts, expected]) => {
      const list = document.querySelector('[data-testid="chat-list"]')!;
      await new Promise(requestAnimationFrame);
      const start = performance.now();
      const stands = new Promise<void>((resolve) => {
        const observer = new MutationObserver(() => {
          if (!list.textContent.includes(expected)) return;
          observer.disconnect();
          resolve();
        });
        observer.observe(list, { childList: true, subtree: true, characterData: true });
      });
      window.tell(texts);
      await stands;
      document.body.getBoundingClientRect();
      return performance.now() - start;
    },
    [updates, first] as const,
  );

const batch: Bench = {
  name: '100 updates in the list of 5,000 Telegram chats',
  run: () =>
    withAccounts(undefined, playLibrary, async ({ page }) => {
      await press(page, 'Add a Telegram account');
      await page.getByRole('tab', { name: /Marcus/ }).waitFor();
      await page.keyboard.press('Escape');
      await page.getByRole('tab', { name: /Telegram · Marcus/ }).click();
      await page
        .getByTestId('chat-list')
        .getByText(`Person ${CHATS - 1}`)
        .waitFor();
      const figures: number[] = [];
      for (let run = 0; run < RUNS; run++) {
        const updates = news(run).map((update) => JSON.stringify({ ...update, '@client_id': 1 }));
        figures.push(await shown(page, updates, `Message ${run}.${BATCH - 1}`));
      }
      return { figure: median(figures), limit: 1000 / 60, unit: 'ms' };
    }),
};

/** The time from sending the account's parameters until the page asks for the phone number. */
const opening = (page: Page): Promise<number> =>
  page.evaluate(async () => {
    let start = 0;
    const { postMessage } = MessagePort.prototype;
    MessagePort.prototype.postMessage = function (message: { json?: string } | null) {
      if (message?.json?.includes('setTdlibParameters')) start = performance.now();
      postMessage.call(this, message);
    };
    const asked = new Promise<void>((resolve) => {
      const observer = new MutationObserver(() => {
        if (!document.querySelector('input[type="tel"]')) return;
        observer.disconnect();
        resolve();
      });
      observer.observe(document.body, { childList: true, subtree: true });
    });
    document.querySelector<HTMLElement>('[aria-label="Add a Telegram account"]')!.click();
    await asked;
    MessagePort.prototype.postMessage = postMessage;
    return performance.now() - start;
  });

const phone: Bench = {
  name: 'from a Telegram account’s parameters to its phone step',
  run: () =>
    withAccounts(
      { TESSARINE_TDLIB_WORKER: path.resolve('tests/telegram/offline-worker.cjs') },
      async () => {},
      async ({ page }) => {
        const figures: number[] = [];
        for (let run = 0; run < 7; run++) {
          await page.getByRole('button', { name: 'Add a Telegram account' }).waitFor();
          figures.push(await opening(page));
          await press(page, 'Cancel the sign-in');
        }
        return { figure: median(figures), limit: 500, unit: 'ms' };
      },
    ),
};

export const benches: Bench[] = findLibrary() ? [batch, phone] : [batch];

import { startApp, type App } from '../app';
import { signIn, siteWithOlena } from '../sign-in-steps';
import { connect, withTelegram } from '../telegram/simulated';
import { type Bench, type Measured, median } from './bench';

const PAUSE = 300;
const FRAME = 1000 / 60;

/** Runs a benchmark with this Telegram chat open. */
async function inChat(title: string, run: (app: App) => Promise<Measured>): Promise<Measured> {
  const site = await siteWithOlena();
  const app = await startApp({ site, ...withTelegram('bench-telegram-finding'), size: { width: 1300, height: 800 } });
  try {
    await signIn(app.page, site);
    await connect(app);
    await app.page.getByTestId('chat-list').getByText(title, { exact: true }).first().click();
    await app.page.getByTestId('feed').getByRole('article').first().waitFor();
    return await run(app);
  } finally {
    await app[Symbol.asyncDispose]();
    await site.close();
  }
}

/** The time from the last key to the first result, and the part of it for which TDLib worked. */
const search = (app: App, words: string): Promise<{ total: number; answer: number }> =>
  app.page.evaluate(async (text) => {
    const field = document.querySelector<HTMLInputElement>('[data-testid="right-panel"] input')!;
    const list = document.querySelector('[data-testid="tg-found"]')!;
    const write = (value: string) => {
      Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!.call(field, value);
      field.dispatchEvent(new Event('input', { bubbles: true }));
    };
    write('');
    await new Promise(requestAnimationFrame);
    const { postMessage } = MessagePort.prototype;
    let asked = 0;
    let answered = 0;
    MessagePort.prototype.postMessage = function (message: { json?: string } | null) {
      if (message?.json?.includes('searchChatMessages')) {
        asked = performance.now();
        this.addEventListener('message', function hear({ data, timeStamp }) {
          if (!JSON.stringify(data).includes('foundChatMessages')) return;
          answered = timeStamp;
          this.removeEventListener('message', hear as EventListener);
        } as (this: MessagePort, event: MessageEvent) => void);
      }
      postMessage.call(this, message);
    };
    const found = new Promise<void>((resolve) => {
      const observer = new MutationObserver(() => {
        if (!list.querySelector('[role="button"]')) return;
        observer.disconnect();
        resolve();
      });
      observer.observe(list, { childList: true });
    });
    const start = performance.now();
    write(text);
    await found;
    const total = performance.now() - start;
    // The results are rendered before the last listener gets the response, so wait for that.
    await new Promise((resolve) => setTimeout(resolve));
    MessagePort.prototype.postMessage = postMessage;
    return { total, answer: answered - asked };
  }, words);

const finding: Bench = {
  name: 'from the last key to what is found in a Telegram chat',
  run: () =>
    inChat('Hill walkers', async (app) => {
      await app.page.getByRole('button', { name: 'Search in this chat' }).click();
      await app.page.getByTestId('tg-found').waitFor();
      const runs: { total: number; answer: number }[] = [];
      for (const words of ['the', 'rope', 'stream', 'thermos', 'umbrella', 'rain', 'lovely']) runs.push(await search(app, words));
      // The results become visible with the next frame.
      return { figure: median(runs.map(({ total, answer }) => total - answer)), limit: PAUSE + FRAME, unit: 'ms' };
    }),
};

export const benches: Bench[] = [finding];

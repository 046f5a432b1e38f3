import { barePage } from '../attachments/bare-page';
import { startChat } from '../attachments/steps';
import { connect, runTelegramCommand, withTelegram } from '../telegram/simulated';
import { type Bench, type Measured, median } from './bench';
import { send } from './files';

const RUNS = 5;
/** The factor allowed over attaching a file of the same size in the team chat. */
const ROOM = 1.5;

/** The time from the click on the team chat until the file is in it. */
const forward = async (): Promise<number> => {
  const until = async <T>(look: () => T | null | undefined | false): Promise<T> => {
    for (const end = performance.now() + 30_000; performance.now() < end; await new Promise(requestAnimationFrame)) {
      const found = look();
      if (found) return found;
    }
    throw new Error(`Never: ${String(look)}`);
  };
  const all = (selector: string) => [...document.querySelectorAll<HTMLElement>(selector)].filter((one) => one.checkVisibility());
  const named = (selector: string, text: string) => until(() => all(selector).find((one) => one.textContent?.includes(text)));
  const files = () => all('[data-route=Chat] [data-key]').filter((row) => row.textContent?.includes('Scans.zip'));
  const before = new Set(files().map((row) => row.dataset.key));
  (await named('[role=tab]', 'Marcus')).click();
  (await named('[data-testid=chat-list] [role=button]', 'Mira Reed')).click();
  const message = await named('[data-route=TgChat] [role=article]', 'Scans.zip');
  message.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true, clientX: 700, clientY: 400 }));
  (await named('[role=menuitem]', 'Forward to Tessarine')).click();
  const chat = await named('[data-route=TgForwardToTessarine] [role=button]', 'Plans');
  const start = performance.now();
  chat.click();
  await until(() => files().some((row) => !before.has(row.dataset.key)));
  return performance.now() - start;
};

async function fromTelegram(): Promise<Measured> {
  const desk = await startChat(withTelegram('bench-forward'));
  try {
    const { app } = desk;
    await connect(app);
    await app.page.getByTestId('chat-list').getByText('Mira Reed', { exact: true }).first().click();
    await runTelegramCommand(app, '/file Mira 25');
    await app.page.getByText('25.0 MB · Download', { exact: true }).click();
    await app.page.getByText('25.0 MB · Open', { exact: true }).waitFor();
    const page = await barePage(app);
    const [figures, plains]: [number[], number[]] = [[], []];
    for (let run = 0; run < RUNS; run++) {
      figures.push(await page.evaluate(forward, null));
      plains.push((await send({ app, page })).ms);
    }
    return { figure: median(figures), limit: ROOM * median(plains), unit: 'ms' };
  } finally {
    await desk[Symbol.asyncDispose]();
  }
}

export const benches: Bench[] = [{ name: 'a 25 MiB file from Telegram beside attaching it', run: fromTelegram }];

import { randomBytes } from 'node:crypto';
import type { Page } from 'playwright-core';
import type { DesktopBridge } from '../../desktop/src/bridge';
import { encryptFile, FILE_SECRET_CONTENT_TYPE } from '../../mobile/src/crypto';
import { SITE } from '../app';
import { drop, onDisk, startChat } from '../attachments/desk';
import { MAX_BYTES, video } from '../attachments/samples';
import { press } from '../person';
import { type Bench, type Measured, median, medianOf, timed } from './bench';

declare const tessarine: DesktopBridge;

const RUNS = 5;
/** Beside the bare cipher and the bare transfer, one after the other: the rest is reading, the message and drawing. */
const ROOM = 1.5;

type Desk = Awaited<ReturnType<typeof startChat>>;

const inChat = (name: string, run: (desk: Desk) => Promise<Measured>): Bench => ({
  name,
  async run() {
    const desk = await startChat();
    return run(desk).finally(desk[Symbol.asyncDispose]);
  },
});

/** Ends in the frame in which the text is there, or gone. */
const until = (page: Page, text: string, there: boolean) =>
  page.waitForFunction(([wanted, shown]) => document.body.textContent.includes(wanted) === shown, [text, there] as const);

let files = 0;

/** Sends a new file of the largest size; yields its name and the time from the drop to its bubble. */
async function send({ app, page }: Desk): Promise<{ name: string; ms: number }> {
  const name = `file-${++files}.bin`;
  const path = onDisk(app, name, randomBytes(MAX_BYTES));
  const ms = await timed(async () => {
    await drop(page, [path]);
    await page.waitForFunction((wanted) => document.querySelector(`[aria-label="${wanted}"]`), name);
  });
  return { name, ms };
}

/** From the press on a file until the dialog asks where to save it. */
async function open({ app, page }: Desk, name: string): Promise<number> {
  const card = await page.getByRole('button', { name, exact: true }).elementHandle();
  const start = performance.now();
  await card.evaluate((element: HTMLElement) => element.click());
  const dialog = await app.saveDialogs.next();
  const ms = performance.now() - start;
  dialog.answer('');
  await until(page, 'Opening…', false);
  return ms;
}

const cipher = (): Promise<number> => {
  const bytes = randomBytes(MAX_BYTES);
  return medianOf(RUNS, () => encryptFile(bytes));
};

/** The same number of bytes over the same way, with nothing done to them. The site takes all of an upload before it refuses it. */
const plainly = (page: Page, method: 'GET' | 'POST', path: string): Promise<number> =>
  page.evaluate(
    async ({ site, size, type, ...wanted }) => {
      const { request } = tessarine.api;
      const token = JSON.parse((await request({ method: 'GET', url: `${site}/api/csrf`, headers: {} })).body as string).csrf_token;
      const body = wanted.method === 'POST' && { body: new Uint8Array(size).fill(1).buffer };
      const start = performance.now();
      const headers = { 'X-CSRF-TOKEN': token, 'Content-Type': type };
      const answer = await request({ method: wanted.method, url: site + wanted.path, headers, responseType: 'arraybuffer', ...body });
      if (answer.status !== (body ? 422 : 200)) throw new Error(`The site answered ${answer.status}.`);
      if (!body) await tessarine.files.write('opened', 'plain.bin', new Uint8Array(answer.body as ArrayBuffer));
      return performance.now() - start;
    },
    { site: `https://${SITE}`, size: MAX_BYTES, type: FILE_SECRET_CONTENT_TYPE, method, path },
  );

/** In turn, so that a busy machine slows both. */
async function besidePlain(ours: () => Promise<number>, plain: () => Promise<number>): Promise<Measured> {
  const [figures, plains]: [number[], number[]] = [[], []];
  for (let run = 0; run < RUNS; run++) {
    figures.push(await ours());
    plains.push(await plain());
  }
  return { figure: median(figures), limit: ROOM * (median(plains) + (await cipher())), unit: 'ms' };
}

const up = inChat('files: 25 MiB up beside the cipher and the plain bytes', (desk) =>
  besidePlain(
    async () => (await send(desk)).ms,
    () => plainly(desk.page, 'POST', `/api/conversations/${desk.chat}/files`),
  ),
);

const down = inChat('files: 25 MiB down beside the cipher and the plain bytes', async (desk) => {
  const { name } = await send(desk);
  const { id } = await desk.marcus.hear();
  return besidePlain(
    () => open(desk, name),
    () => plainly(desk.page, 'GET', `/api/conversations/${desk.chat}/files/${id}`),
  );
});

/** The longest time in which the page answered no timer during the task. */
async function longestFreeze(page: Page, task: () => Promise<unknown>): Promise<number> {
  const watch = await page.evaluateHandle(() => {
    let [last, longest] = [performance.now(), 0];
    const timer = setInterval(() => {
      longest = Math.max(longest, performance.now() - last);
      last = performance.now();
    }, 4);
    return () => (clearInterval(timer), longest);
  });
  await task();
  return watch.evaluate((stop) => stop());
}

const freeze = inChat('files: the longest freeze while 25 MiB go up and down', async (desk) => {
  const figures: number[] = [];
  for (let run = 0; run < RUNS; run++) figures.push(await longestFreeze(desk.page, async () => open(desk, (await send(desk)).name)));
  return { figure: median(figures), limit: 50, unit: 'ms' };
});

const memory = inChat("files: the page's memory after ten files beside before", async (desk) => {
  const session = await desk.page.context().newCDPSession(desk.page);
  const held = async () => {
    // Buffers go one collection after their owners.
    for (let round = 0; round < 3; round++) await session.send('HeapProfiler.collectGarbage');
    const { usedSize, backingStorageSize, embedderHeapUsedSize } = await session.send('Runtime.getHeapUsage');
    return (usedSize + backingStorageSize + embedderHeapUsedSize) / 1e6;
  };
  const before = await held();
  for (let file = 0; file < 10; file++) await open(desk, (await send(desk)).name);
  // Room for ten bubbles and the code that ran for the first time; one file held on to would be 26 MB.
  return { figure: await held(), limit: before + 5, unit: 'MB' };
});

const seeking = inChat('files: a seek to the end of a 25 MiB video', async ({ page, marcus, chat }) => {
  await marcus.file(chat, video(MAX_BYTES), { name: 'film.mp4', type: 'video/mp4', image: false });
  await press(page, 'film.mp4');
  const figure = await page.locator('video').evaluate(async (media: HTMLVideoElement) => {
    const happens = (event: string) => new Promise((done) => media.addEventListener(event, done, { once: true }));
    if (media.readyState === 0) await happens('loadedmetadata');
    const start = performance.now();
    media.currentTime = 9;
    await happens('seeked');
    return performance.now() - start;
  });
  return { figure, limit: 100, unit: 'ms' };
});

export const benches: Bench[] = [up, down, freeze, memory, seeking];

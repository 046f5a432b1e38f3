import { randomBytes } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import { rolldown } from 'rolldown';
import type { DesktopBridge } from '../../desktop/src/bridge/bridge';
import { encryptFile, FILE_SECRET_CONTENT_TYPE, type releaseStream } from '../../mobile/src/crypto';
import { SITE } from '../app';
import { type BarePage, barePage } from '../attachments/bare-page';
import { decrypted, onDisk, startChat, userPath } from '../attachments/steps';
import { MAX_BYTES, video } from '../attachments/samples';
import { type Bench, type Measured, median, medianOf, timed } from './bench';

declare const tessarine: DesktopBridge;

declare const bench: {
  encryptFile: typeof encryptFile;
  releaseStream: typeof releaseStream;
  file: Uint8Array<ArrayBuffer>;
  chosen: HTMLInputElement;
};

const RUNS = 5;
/** The factor allowed over plain encryption plus plain transfer, for reading the file, sending the message and drawing. */
const ROOM = 1.5;

export type Desk = Omit<Awaited<ReturnType<typeof startChat>>, 'page'> & { page: BarePage };

const inChat = (name: string, run: (desk: Desk) => Promise<Measured>): Bench => ({
  name,
  async run() {
    const desk = await startChat();
    return barePage(desk.app)
      .then((page) => run({ ...desk, page }))
      .finally(desk[Symbol.asyncDispose]);
  },
});

/** Resolves in the first frame that has such an element. */
const appears = (page: BarePage, selector: string): Promise<void> =>
  page.evaluate(async (wanted) => {
    for (const until = performance.now() + 15_000; !document.querySelector(wanted); await new Promise(requestAnimationFrame))
      if (performance.now() > until) throw new Error(`There is no ${wanted}.`);
  }, selector);

const card = (name: string) => `[aria-label="${name}"]`;
const press = (page: BarePage, name: string) => page.evaluate((wanted) => document.querySelector<HTMLElement>(wanted)!.click(), card(name));

let files = 0;

/** Sends a new file of the largest size. Returns its name and the time from the drop to its bubble. */
export async function send({ app, page }: Pick<Desk, 'app' | 'page'>): Promise<{ name: string; ms: number }> {
  const name = `file-${++files}.bin`;
  const data = { items: [], files: [onDisk(app, name, randomBytes(MAX_BYTES))], dragOperationsMask: 1 };
  const at = await page.evaluate(() => ({ x: innerWidth - 100, y: innerHeight / 2 }), null);
  const tell = (type: string) => page.send('Input.dispatchDragEvent', { type, ...at, data });
  await tell('dragEnter');
  await tell('dragOver');
  return { name, ms: await timed(() => tell('drop').then(() => appears(page, card(name)))) };
}

/** The time from the click on a file until the dialog asks where to save it. */
async function open({ app, page }: Desk, name: string): Promise<number> {
  const start = performance.now();
  await press(page, name);
  const dialog = await app.saveDialogs.next();
  const ms = performance.now() - start;
  dialog.answer('');
  while (decrypted(app).includes(name)) await pause(10);
  return ms;
}

/** Loads the plain encryption code into the page, where it is slower than in Node. */
async function withCipher({ send }: BarePage): Promise<void> {
  const made = await rolldown({ input: 'mobile/src/crypto/file-stream.ts', logLevel: 'silent' });
  const { output } = await made.generate({ format: 'iife', name: 'bench', codeSplitting: false });
  await made.close();
  await send('Runtime.evaluate', { expression: output[0].code });
}

/** Reads, encrypts and uploads the same file without the app's own steps. The server receives the whole upload before it refuses it. */
async function plainlyUp({ app, page, chat }: Desk, name: string): Promise<number> {
  const expression = `bench.chosen = Object.assign(document.createElement('input'), { type: 'file' })`;
  const { result } = await page.send<{ result: { objectId: string } }>('Runtime.evaluate', { expression });
  await page.send('DOM.setFileInputFiles', { objectId: result.objectId, files: [userPath(app, name)] });
  return page.evaluate(
    async ({ site, path, type }) => {
      const { request } = tessarine.api;
      const token = JSON.parse((await request({ method: 'GET', url: `${site}/api/csrf`, headers: {} })).body as string).csrf_token;
      const start = performance.now();
      const { stream } = await bench.encryptFile(new Uint8Array(await bench.chosen.files![0]!.arrayBuffer()));
      const body = await new Blob(stream as Uint8Array<ArrayBuffer>[]).arrayBuffer();
      void bench.releaseStream(stream);
      const headers = { 'X-CSRF-TOKEN': token, 'Content-Type': type };
      const { status } = await request({ method: 'POST', url: site + path, headers, body });
      if (status !== 422) throw new Error(`The site answered ${status}.`);
      return performance.now() - start;
    },
    { site: `https://${SITE}`, path: `/api/conversations/${chat}/files`, type: FILE_SECRET_CONTENT_TYPE },
  );
}

/** Downloads the same number of bytes and writes them to disk, without decryption. */
const plainlyDown = (page: BarePage, path: string): Promise<number> =>
  page.evaluate(async (url) => {
    const start = performance.now();
    const answer = await tessarine.api.request({ method: 'GET', url, headers: {}, responseType: 'arraybuffer' });
    if (answer.status !== 200) throw new Error(`The site answered ${answer.status}.`);
    await tessarine.files.write('opened', 'plain.bin', new Uint8Array(answer.body as ArrayBuffer));
    return performance.now() - start;
  }, `https://${SITE}${path}`);

/** Returns the median time of each task. The tasks alternate, so that a busy machine slows both. */
async function inTurn(one: () => Promise<number>, other: () => Promise<number>): Promise<[one: number, other: number]> {
  const [ones, others]: [number[], number[]] = [[], []];
  for (let run = 0; run < RUNS; run++) {
    ones.push(await one());
    others.push(await other());
  }
  return [median(ones), median(others)];
}

const up = inChat('files: 25 MiB up beside reading, the cipher and the plain bytes', async (desk) => {
  await withCipher(desk.page);
  let name = '';
  const ours = async () => {
    const sent = await send(desk);
    ({ name } = sent);
    return sent.ms;
  };
  const [figure, plain] = await inTurn(ours, () => plainlyUp(desk, name));
  return { figure, limit: ROOM * plain, unit: 'ms' };
});

const down = inChat('files: 25 MiB down beside the cipher and the plain bytes', async (desk) => {
  const { name } = await send(desk);
  const { id } = await desk.marcus.nextMessage();
  const [figure, plain] = await inTurn(
    () => open(desk, name),
    () => plainlyDown(desk.page, `/api/conversations/${desk.chat}/files/${id}`),
  );
  const bytes = randomBytes(MAX_BYTES);
  return { figure, limit: ROOM * (plain + (await medianOf(RUNS, () => encryptFile(bytes)))), unit: 'ms' };
});

/** The longest time for which the page's timers were blocked during the task. */
async function longestFreeze(page: BarePage, task: () => Promise<unknown>): Promise<number> {
  const watch = () => {
    let [last, longest] = [performance.now(), 0];
    const timer = setInterval(() => {
      longest = Math.max(longest, performance.now() - last);
      last = performance.now();
    }, 4);
    return new Promise<number>((done) => addEventListener('bench-over', () => (clearInterval(timer), done(longest)), { once: true }));
  };
  const longest = page.evaluate(watch, null);
  await task();
  await page.evaluate(() => dispatchEvent(new Event('bench-over')), null);
  return longest;
}

const encrypting = inChat('files: the longest freeze while 25 MiB are encrypted', async ({ page }) => {
  await withCipher(page);
  await page.evaluate((size) => void (bench.file = new Uint8Array(size).fill(7)), MAX_BYTES);
  const encrypt = () => page.evaluate(async () => bench.releaseStream((await bench.encryptFile(bench.file)).stream), null);
  const figures: number[] = [];
  // Encrypt a whole album: the garbage collector's pauses begin only with the later files.
  for (let file = 0; file < 10; file++) figures.push(await longestFreeze(page, encrypt));
  return { figure: Math.max(...figures), limit: 50, unit: 'ms' };
});

/** The allowance over one copy across the bridge, which always blocks the page. */
const BESIDE_COPY_MS = 20;

const freeze = inChat('files: the longest freeze while 25 MiB go up and down beside one bare copy', async (desk) => {
  const { page } = desk;
  await page.evaluate((size) => void Object.assign(window, { bench: { file: new Uint8Array(size).fill(7) } }), MAX_BYTES);
  // Copy as often as the upload and download together do: a busy machine then disturbs both equally.
  const copy = () =>
    page.evaluate(async () => {
      for (let at = 0; at < 3; at++) await tessarine.files.write('opened', 'plain.bin', bench.file);
    }, null);
  const [figure, bare] = await inTurn(
    () => longestFreeze(page, async () => open(desk, (await send(desk)).name)),
    () => longestFreeze(page, copy),
  );
  return { figure, limit: bare + BESIDE_COPY_MS, unit: 'ms' };
});

const memory = inChat("files: the page's memory after ten files beside before", async (desk) => {
  const held = async () => {
    // A buffer is freed one garbage collection after its owner.
    for (let round = 0; round < 3; round++) await desk.page.send('HeapProfiler.collectGarbage');
    const { usedSize, backingStorageSize, embedderHeapUsedSize } =
      await desk.page.send<Record<'usedSize' | 'backingStorageSize' | 'embedderHeapUsedSize', number>>('Runtime.getHeapUsage');
    return (usedSize + backingStorageSize + embedderHeapUsedSize) / 1e6;
  };
  const before = await held();
  for (let file = 0; file < 10; file++) await open(desk, (await send(desk)).name);
  // The allowance covers ten bubbles and code that runs for the first time. A single leaked file would add 26 MB.
  return { figure: await held(), limit: before + 5, unit: 'MB' };
});

const seeking = inChat('files: a seek to the end of a 25 MiB video', async ({ page, marcus, chat }) => {
  await marcus.file(chat, video(MAX_BYTES), { name: 'film.mp4', type: 'video/mp4', image: false });
  await appears(page, card('film.mp4'));
  await press(page, 'film.mp4');
  await appears(page, 'video');
  const figure = await page.evaluate(async () => {
    const media = document.querySelector('video')!;
    const happens = (event: string) => new Promise((done) => media.addEventListener(event, done, { once: true }));
    if (media.readyState === 0) await happens('loadedmetadata');
    const start = performance.now();
    media.currentTime = 9;
    await happens('seeked');
    return performance.now() - start;
  }, null);
  return { figure, limit: 100, unit: 'ms' };
});

export const benches: Bench[] = [up, down, encrypting, freeze, memory, seeking];

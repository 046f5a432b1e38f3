// Benchmarks of the worker that runs the Telegram library, and of its connection to the page.
import { cp, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { rolldown } from 'rolldown';
import type { DesktopBridge } from '../../desktop/src/bridge/bridge';
import { refusal } from '../../desktop/src/tdlib/guard';
import { createPathGuard } from '../../desktop/src/tdlib/path-guard';
import type { App } from '../app';
import { startApp } from '../app';
import { quiet } from '../empty-page';
import { hindrance, RealWorker } from '../telegram/real-library';
import { type Bench, type Measured, median, medianOf } from './bench';

declare const tessarine: DesktopBridge;

/** Starts the app with Telegram keys, and with this worker instead of its own. */
async function startWith(worker: string): Promise<App> {
  const folder = path.resolve('.cache/bench/telegram');
  for (const part of ['shell', 'renderer']) await cp(path.join('desktop', part), path.join(folder, part), { recursive: true });
  await writeFile(path.join(folder, 'shell/generated/telegram-keys.json'), JSON.stringify({ apiId: 1, apiHash: 'a'.repeat(32) }));
  const made = await rolldown({ input: `tests/bench/updates/${worker}.ts`, platform: 'node' });
  const program = path.join(folder, `${worker}.cjs`);
  await made.write({ file: program, format: 'cjs' });
  await made.close();
  return quiet(await startApp({ main: path.join(folder, 'shell/main.cjs'), env: { TESSARINE_TDLIB_WORKER: program } }));
}

/** The time until the page has read all updates, and its longest task meanwhile. */
const reading = (app: App): Promise<{ took: number; longest: number }> =>
  app.page.evaluate(async () => {
    const port = await new Promise<MessagePort>((done) => {
      // The shell also sends messages without a port.
      addEventListener('message', ({ ports }) => ports[0] && done(ports[0]));
      tessarine.telegram.requestPort();
    });
    let longest = 0;
    // The observer reports only tasks of at least 50 ms.
    const observer = new PerformanceObserver((list) => {
      for (const { duration } of list.getEntries()) longest = Math.max(longest, duration);
    });
    observer.observe({ type: 'longtask' });
    const took = await new Promise<number>((done) => {
      let start = 0;
      let read = 0;
      port.onmessage = ({ data }) => {
        const begun = performance.now();
        if (data.t === 'created') {
          start = begun;
          port.postMessage({ t: 'send', id: data.id, json: '{"@type":"getMe"}' });
        }
        for (const item of data.items ?? []) if (JSON.parse(item)['@type'] === 'updateNewMessage') read++;
        const now = performance.now();
        longest = Math.max(longest, now - begun);
        if (read === 10_000) done(now - start);
      };
      port.postMessage({ t: 'create', n: 1 });
    });
    await new Promise((done) => setTimeout(done, 100));
    observer.disconnect();
    return { took, longest };
  });

async function withWorkers(names: string[], task: (...apps: App[]) => Promise<Measured>): Promise<Measured> {
  const apps: App[] = [];
  try {
    for (const name of names) apps.push(await startWith(name));
    return await task(...apps);
  } finally {
    for (const app of apps) await app[Symbol.asyncDispose]();
  }
}

const updates: Bench = {
  name: '10,000 updates read in the page, beside ready texts over a bare port',
  run: () =>
    withWorkers(['served', 'ready'], async (ours, ready) => {
      const figures: [number[], number[]] = [[], []];
      for (let run = 0; run < 15; run++) {
        figures[0].push((await reading(ours!)).took);
        figures[1].push((await reading(ready!)).took);
      }
      return { figure: median(figures[0]), limit: 1.5 * median(figures[1]), unit: 'ms' };
    }),
};

const tasks: Bench = {
  name: "the page's longest task while 10,000 updates arrive",
  run: () =>
    withWorkers(['served'], async (app) => {
      const longest: number[] = [];
      for (let run = 0; run < 15; run++) longest.push((await reading(app!)).longest);
      // A busy machine may pause the page in the middle of a task. Only the fastest run shows the page's own work.
      return { figure: Math.min(...longest), limit: 50, unit: 'ms' };
    }),
};

const guarding = (name: string, limit: number, request: (file: string) => Record<string, unknown>): Bench => ({
  name: `the guard over a message ${name}`,
  async run() {
    const folder = await mkdtemp(path.join(tmpdir(), 'bench-'));
    try {
      const file = path.join(folder, 'opened', 'photo.jpg');
      await cp('package.json', file);
      const guard = createPathGuard({ dataRoot: path.join(folder, 'telegram'), openedRoot: path.join(folder, 'opened') });
      const asked = request(file);
      const figure = await medianOf(99, () => {
        for (let at = 0; at < 100; at++) if (refusal(asked, guard, true)) throw new Error('refused');
      });
      return { figure: figure / 100, limit, unit: 'ms' };
    } finally {
      await rm(folder, { recursive: true });
    }
  },
});

const text = { '@type': 'formattedText', text: 'See you at nine', entities: [{ '@type': 'textEntity', offset: 0, length: 3, type: {} }] };
const sending = (content: object) => ({ '@type': 'sendMessage', chat_id: 5, reply_to: null, options: {}, input_message_content: content });

const memory = (name: string, ports: number): Bench => ({
  name: `the worker's memory with three clients${name}`,
  async run() {
    const why = hindrance();
    if (why) throw new Error(`not measured, since ${why}`);
    const worker = new RealWorker();
    try {
      for (let count = 1; count < ports; count++) {
        const page = worker.page();
        await page.create();
      }
      const page = worker.page();
      for (const account of ['a', 'b', 'c']) {
        const id = await page.create();
        await page.ask(id, worker.parameters(account));
        await page.reach(id, 'authorizationStateWaitPhoneNumber');
      }
      const status = await readFile(`/proc/${worker.pid}/status`, 'utf8');
      return { figure: Number(/VmRSS:\s+(\d+)/.exec(status)?.[1]) / 1000, limit: 250, unit: 'MB' };
    } finally {
      await worker[Symbol.asyncDispose]();
    }
  },
});

export const benches: Bench[] = [
  updates,
  tasks,
  guarding('of text', 0.01, () => sending({ '@type': 'inputMessageText', text, clear_draft: true })),
  guarding('with a file', 0.2, (file) =>
    sending({
      '@type': 'inputMessagePhoto',
      photo: { '@type': 'inputFileLocal', path: file },
      thumbnail: { '@type': 'inputThumbnail', thumbnail: { '@type': 'inputFileLocal', path: file }, width: 90, height: 60 },
      caption: text,
    }),
  ),
  memory('', 1),
  memory(' after 1,000 new ports', 1000),
];

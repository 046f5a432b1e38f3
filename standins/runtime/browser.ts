// The single Chromium process behind all windows, started when it is first needed.
import fs from 'node:fs';
import path from 'node:path';
import { app } from './app';
import { Chromium, EMPTY_PAGE } from './chromium';
import type { Params } from './chromium';
import { startEdge } from './edge';
import type { Edge, EdgeHost } from './edge';
import { onOrder, report, hasTest } from './native';
import { settings } from './settings';

export interface Browser {
  chromium: Chromium;
  edge: Edge;
}

let started: Promise<Browser> | undefined;
let host: EdgeHost;
export const setHost = (serving: EdgeHost): void => {
  host = serving;
};

/** The pixel ratio of the screen on which the live view is shown. Not set without a live view. */
let pixelRatio: Promise<number> | undefined;
export const setPixelRatio = (ratio: Promise<number>): void => {
  pixelRatio = ratio;
};

const released = settings.hold ? new Promise<void>((go) => onOrder('go', () => go())) : Promise.resolve();
let announced = false;
/** Delays the first page until the test has attached its own DevTools client, which must not miss any events. */
export async function waitForTest(): Promise<void> {
  if (hasTest() && !announced) {
    announced = true;
    report({ type: 'started', devtools: await devtoolsPort() });
  }
  return released;
}

const folder = (): string => path.join(app.getPath('userData'), 'chromium');
const portFile = (): string => path.join(folder(), 'DevToolsActivePort');
/** Waits for the port file, which Chromium writes a moment after its first answer. */
async function devtoolsPort(): Promise<number> {
  for (;;) {
    const [port] = fs.existsSync(portFile()) ? fs.readFileSync(portFile(), 'utf8').split('\n') : [];
    if (port) return Number(port);
    await new Promise((done) => setTimeout(done, 5));
  }
}

const ours = new Set<string>();
const pendingTargets = new Set<Promise<unknown>>();

async function start(): Promise<Browser> {
  const edge = await startEdge(host);
  // The port file of an earlier run may still be there.
  fs.rmSync(portFile(), { force: true });
  const headless = !settings.person;
  const ratio = await pixelRatio;
  if (app.ending) throw new Error('The app has ended');
  const chromium = new Chromium({ folder: folder(), edgePort: edge.port, spki: edge.spki, debugPort: hasTest(), headless, ratio });
  app.closeBrowser = async () => {
    await chromium.close();
    edge.close();
  };
  chromium.on('exit', () => {
    if (app.ending) return;
    // In a visible window, the user has closed the app. In headless mode Chromium has crashed, and Electron would have ended too.
    if (settings.person) return app.quit();
    console.error('Chromium ended');
    process.exit(1);
  });
  report({ type: 'process', pid: chromium.pid });
  await chromium.send('Browser.getVersion');
  // Closes pages that Chromium has opened without asking the shell.
  chromium.on('Target.targetCreated', ({ targetInfo }: Params) => void closeIfUnknown(chromium, targetInfo as Target));
  while (!headless && !first) {
    const { targetInfos } = await chromium.send<{ targetInfos: Target[] }>('Target.getTargets');
    first = targetInfos.find(({ type, url }) => type === 'page' && url === EMPTY_PAGE)?.targetId;
  }
  if (first) ours.add(first);
  await chromium.send('Target.setDiscoverTargets', { discover: true });
  return { chromium, edge };
}

interface Target {
  targetId: string;
  type: string;
  url: string;
}

async function closeIfUnknown(chromium: Chromium, { targetId, type }: Target): Promise<void> {
  if (type !== 'page') return;
  await Promise.allSettled(pendingTargets);
  if (!ours.has(targetId)) await chromium.send('Target.closeTarget', { targetId }).catch(() => {});
}

export const browser = (): Promise<Browser> => (started ??= start());

/** With a visible window, Chromium starts with one page. All other pages are created on demand. */
let first: string | undefined;
export async function newTarget(): Promise<string> {
  const { chromium } = await browser();
  if (first) {
    const targetId = first;
    first = undefined;
    return targetId;
  }
  const made = chromium.send<{ targetId: string }>('Target.createTarget', { url: 'about:blank', newWindow: true });
  const known = made.then(({ targetId }) => ours.add(targetId));
  pendingTargets.add(known);
  void known.finally(() => pendingTargets.delete(known)).catch(() => {});
  return (await made).targetId;
}

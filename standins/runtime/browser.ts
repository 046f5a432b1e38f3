// The one browser behind all windows, started when it is first needed.
import fs from 'node:fs';
import path from 'node:path';
import { app } from './app';
import { Chromium } from './chromium';
import type { Params } from './chromium';
import { startEdge } from './edge';
import type { Edge, EdgeHost } from './edge';
import { onOrder, report, watched } from './native';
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

/** A test attaches its own client before any page loads, so that it misses nothing. */
const released = settings.hold ? new Promise<void>((go) => onOrder('go', () => go())) : Promise.resolve();
export const mayLoad = (): Promise<void> => released;

const ours = new Set<string>();
const making = new Set<Promise<unknown>>();

async function start(): Promise<Browser> {
  const edge = await startEdge(host);
  const folder = path.join(app.getPath('userData'), 'chromium');
  const headless = !settings.person;
  const chromium = new Chromium({ folder, edgePort: edge.port, spki: edge.spki, debugPort: watched(), headless });
  app.closeBrowser = async () => {
    await chromium.close();
    edge.close();
  };
  chromium.on('exit', () => {
    if (app.ending) return;
    // A person closes the last window, and with it the browser. Else it died; the real runtime would die with it.
    if (settings.person) return app.quit();
    console.error('Chromium ended');
    process.exit(1);
  });
  await chromium.send('Browser.getVersion');
  // A page that opens another one past all our questions loses it again at once.
  chromium.on('Target.targetCreated', ({ targetInfo }: Params) => void stray(chromium, targetInfo as Target));
  const { targetInfos } = await chromium.send<{ targetInfos: Target[] }>('Target.getTargets');
  first = targetInfos.find(({ type }) => type === 'page')?.targetId;
  if (first) ours.add(first);
  await chromium.send('Target.setDiscoverTargets', { discover: true });
  if (watched()) {
    const devtools = Number(fs.readFileSync(path.join(folder, 'DevToolsActivePort'), 'utf8').split('\n')[0]);
    report({ type: 'started', devtools, pids: [chromium.pid] });
  }
  return { chromium, edge };
}

interface Target {
  targetId: string;
  type: string;
  url: string;
}

async function stray(chromium: Chromium, { targetId, type }: Target): Promise<void> {
  if (type !== 'page') return;
  await Promise.allSettled(making);
  if (!ours.has(targetId)) await chromium.send('Target.closeTarget', { targetId }).catch(() => {});
}

export const browser = (): Promise<Browser> => (started ??= start());

/** The first page is there with the browser; later ones are made. */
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
  making.add(known);
  void known.finally(() => making.delete(known)).catch(() => {});
  return (await made).targetId;
}

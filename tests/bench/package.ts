import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import type { RunningSite } from '../../standins/site/server';
import { type App, type AppOptions, startApp } from '../app';
import { waitForText, signIn, siteWithOlena } from '../sign-in-steps';
import { type Bench, type Measured, median, timed } from './bench';

const RUNS = 7;
/** The build scripts locate their files relative to themselves, so they can't be bundled into the benchmark. */
const script = (name: string) => import(pathToFileURL(name).href);

/** Signs in once, so that each later start ends at the lock screen. */
async function ready(site: RunningSite, options: AppOptions): Promise<App> {
  const app = await startApp({ ...options, site });
  await signIn(app.page, site);
  await app.quit();
  return app;
}

async function starting(app: App): Promise<number> {
  const time = await timed(async () => {
    await app.start();
    await waitForText(app.page, 'Unlock your messages');
  });
  await app.quit();
  return time;
}

async function startBesideSource(): Promise<Measured> {
  const output = mkdtempSync(path.join(tmpdir(), 'tessarine-package-'));
  const site = await siteWithOlena();
  const apps: App[] = [];
  try {
    const { pack } = await script('desktop/scripts/pack.js');
    const { standIn } = await script('standins/packing/stand-in.js');
    await pack({ root: '.', output, platform: 'linux', archs: ['x64'], targets: ['dir'], config: standIn('linux') });
    // The first start unpacks the archive, which only the stand-in needs. Don't measure it.
    apps.push(await ready(site, { installed: path.join(output, 'linux-unpacked/tessarine-desktop'), packaged: true }));
    apps.push(await ready(site, {}));
    const times: [number[], number[]] = [[], []];
    for (let run = 0; run < RUNS; run++) for (const [at, app] of apps.entries()) times[at]!.push(await starting(app));
    return { figure: median(times[0]), limit: 1.1 * median(times[1]), unit: 'ms' };
  } finally {
    for (const app of apps) await app[Symbol.asyncDispose]();
    await site.close();
    rmSync(output, { recursive: true });
  }
}

export const benches: Bench[] = [{ name: 'package: start to the lock screen beside a run from source', run: startBesideSource }];

/**
 * A shell that only downloads a release, in three ways: with the update client, with the product's own download for macOS, and with a plain
 * HTTP request.
 */
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { createReadStream, createWriteStream, rmSync, writeFileSync } from 'node:fs';
import http, { type IncomingMessage } from 'node:http';
import path from 'node:path';
import { pipeline } from 'node:stream/promises';
import { app, net } from 'electron';
import { createClient } from '../../../desktop/src/updates/update-client';
import type { UpdateClient } from '../../../desktop/src/updates/update-flow';
import { releaseFolder } from '../../../desktop/src/updates/update-folder';
import { type NamedFile, windowsInstaller } from '../../../desktop/src/updates/update-lib';

const { key, port, home } = JSON.parse(process.env['BENCH_RELEASE'] ?? '{}') as { key: string; port: number; home: string };
// The update client reads its settings from a file beside the app.
writeFileSync(path.join(home, 'app-update.yml'), 'updaterCacheDirName: bench\n');
Object.assign(process, { resourcesPath: home });
const folder = releaseFolder('https://chat.tessarine.example/desktop/', key, (url, init) => net.fetch(url, init));

/** The time of a task, and the longest time for which nothing else could run meanwhile. */
async function watched(task: () => Promise<unknown>): Promise<{ time: number; stall: number }> {
  const start = performance.now();
  let [last, stall] = [start, 0];
  const watch = setInterval(() => {
    const now = performance.now();
    stall = Math.max(stall, now - last);
    last = now;
  }, 1);
  await task();
  clearInterval(watch);
  return { time: performance.now() - start, stall };
}

async function bare({ name }: NamedFile): Promise<void> {
  const target = path.join(home, 'bare');
  const [answer] = (await once(http.get({ host: '127.0.0.1', port, path: `/desktop/${name}` }), 'response')) as [IncomingMessage];
  await pipeline(answer, createWriteStream(target));
  const hash = createHash('sha512');
  for await (const part of createReadStream(target)) hash.update(part as Uint8Array);
  hash.digest();
  rmSync(target);
}

const checked = (): Promise<UpdateClient> =>
  new Promise((done, fail) => {
    const client = createClient(folder, { available: () => done(client), none: () => fail(new Error()), failed: fail, progress() {} });
    client.check();
  });

async function run(): Promise<void> {
  const file = windowsInstaller(await folder.signedList())!;
  const target = path.join(home, 'own');
  for (let runs = 0; runs < 3; runs++) {
    const plain = await watched(() => bare(file));
    const client = await checked();
    const byClient = await watched(() => client.download(file));
    rmSync(path.join(home, 'local'), { recursive: true });
    const own = await watched(() => folder.download(file, target, () => {}));
    rmSync(target);
    console.log(`run ${JSON.stringify({ bare: plain.time, client: byClient, own })}`);
  }
  app.quit();
}

app
  .whenReady()
  .then(run)
  .catch((error: unknown) => {
    console.error(error);
    app.exit(1);
  });

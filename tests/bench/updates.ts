import { execFile } from 'node:child_process';
import { createHash, generateKeyPairSync, randomBytes, sign } from 'node:crypto';
import { closeSync, mkdirSync, openSync, rmSync, writeFileSync, writeSync } from 'node:fs';
import path from 'node:path';
import { promisify } from 'node:util';
import { rolldown } from 'rolldown';
import { type Settings, SETTINGS } from '../../standins/runtime/settings';
import { startSite } from '../../standins/site/server';
import { emptyState } from '../../standins/site/state';
import { serveStatic } from '../../standins/site/static';
import { type Bench, type Measured, median } from './bench';

const MIB = 1024 * 1024;
const SIZE = 600 * MIB;
const NAME = 'Tessarine-Setup-9.0.0.exe';

interface Run {
  bare: number;
  client: { time: number; stall: number };
  own: { time: number; stall: number };
}

/** Writes a signed release of the largest size. Returns the public key. */
function release(folder: string): string {
  const hash = createHash('sha512');
  const file = openSync(path.join(folder, NAME), 'w');
  for (let written = 0; written < SIZE; written += MIB) {
    const part = randomBytes(MIB);
    hash.update(part);
    writeSync(file, part);
  }
  closeSync(file);
  const sha512 = hash.digest('base64');
  const { privateKey, publicKey } = generateKeyPairSync('ed25519');
  const list = Buffer.from(JSON.stringify({ version: '9.0.0', files: { [NAME]: { sha512, size: SIZE } } }));
  writeFileSync(path.join(folder, 'update.json'), list);
  writeFileSync(path.join(folder, 'update.json.sig'), sign(null, list, privateKey).toString('base64'));
  writeFileSync(path.join(folder, 'latest.yml'), `version: 9.0.0\nfiles:\n  - url: ${NAME}\n    sha512: ${sha512}\n    size: ${SIZE}\n`);
  return publicKey.export({ format: 'der', type: 'spki' }).toString('base64');
}

async function measure(): Promise<Run[]> {
  // Always use the same folder: an aborted run leaves a gigabyte there, and the next run deletes it.
  const home = path.resolve('.cache/bench/release');
  rmSync(home, { recursive: true, force: true });
  const releases = path.join(home, 'releases');
  mkdirSync(releases, { recursive: true });
  const site = await startSite({ state: emptyState(), serve: serveStatic({ images: '', releases }) });
  try {
    const key = release(releases);
    const made = await rolldown({ input: 'tests/bench/update-shell/main.ts', platform: 'node', external: ['electron'] });
    await made.write({ dir: '.cache/bench/update-shell', format: 'cjs', entryFileNames: '[name].cjs' });
    await made.close();
    const settings: Settings = { home, packaged: true, platform: 'win32', sites: { 'chat.tessarine.example:443': site.port } };
    const { stdout } = await promisify(execFile)(
      process.execPath,
      ['-r', './standins/dist/runtime.cjs', '.cache/bench/update-shell/main.cjs'],
      {
        env: {
          ...process.env,
          [SETTINGS]: JSON.stringify(settings),
          BENCH_RELEASE: JSON.stringify({ key, port: site.port, home }),
          LOCALAPPDATA: path.join(home, 'local'),
        },
      },
    );
    const runs = stdout.split('\n').filter((line) => line.startsWith('run '));
    return runs.map((line) => JSON.parse(line.slice(4)) as Run);
  } finally {
    await site.close();
    rmSync(home, { recursive: true, force: true });
  }
}

let measured: Promise<Run[]> | undefined;
const figures = async (figure: (run: Run) => number): Promise<number[]> => (await (measured ??= measure())).map(figure);

const beside = (way: 'client' | 'own') => async (): Promise<Measured> => ({
  figure: median(await figures((run) => run[way].time)),
  limit: 1.3 * median(await figures((run) => run.bare)),
  unit: 'ms',
});
/** Take the best run: a busy machine only adds stalls. */
const stall = (way: 'client' | 'own') => async (): Promise<Measured> => ({
  figure: Math.min(...(await figures((run) => run[way].stall))),
  limit: 50,
  unit: 'ms',
});

export const benches: Bench[] = [
  { name: 'updates: 600 MiB by the update client', run: beside('client') },
  { name: 'updates: 600 MiB for the exchange of the bundle', run: beside('own') },
  { name: 'updates: longest stall of the shell, by the update client', run: stall('client') },
  { name: 'updates: longest stall of the shell, for the bundle', run: stall('own') },
];

// A simulated data centre of Telegram, for tests with the real TDLib. TDLib signs in here with its own protocol, so tests see what it
// really refuses, reorders or leaves out. It runs from a copy that trusts this data centre's key.
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import net from 'node:net';
import type { AddressInfo } from 'node:net';
import os from 'node:os';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import type { TdBinding } from '../../../desktop/src/tdlib/binding';
import { findLibrary } from '../../../desktop/src/tdlib/library';
import { Connection } from './connection';
import { publicPem } from './exchange';
import { Telegram } from './telegram';

const AIM = fileURLToPath(new URL('aim.cjs', import.meta.url));

/** Returns a copy of TDLib with our public key in place of Telegram's keys, which have the same length. */
function withOurKeys(file: string): Buffer {
  const bytes = readFileSync(file);
  const [begin = '', end = ''] = publicPem.split(/\n[^-]+\n/);
  let at = -1;
  // The first key is for Telegram's real data centres, the second for its test servers. A third one has another purpose.
  for (let n = 0; n < 2; n++) {
    at = bytes.indexOf(begin, at + 1);
    if (at < 0 || bytes.indexOf(end, at) + end.length !== at + publicPem.length)
      throw new Error('This library keeps its keys in another way');
    bytes.write(publicPem, at);
  }
  return bytes;
}

/** Why these tests can't run on this machine, or an empty string if they can. */
export function whyUnavailable(): string {
  // Other systems refuse to load a signed library that was changed.
  if (process.platform !== 'linux') return 'the library is only turned to a data centre of ours on Linux';
  return findLibrary() ? '' : 'the Telegram library is not installed';
}

export interface Centre extends Disposable {
  readonly telegram: Telegram;
  /** Writes a worker program for the app, and returns its path. It runs `program` with the patched TDLib. */
  worker(program: string): string;
  /** The binding to the patched TDLib, for this process. */
  binding(): TdBinding;
  /** Cuts all connections, and refuses new ones until the returned function is called. */
  cut(): () => void;
}

export async function startCentre(): Promise<Centre> {
  const copy = withOurKeys(findLibrary()!.file);
  const home = mkdtempSync(path.join(os.tmpdir(), 'tessarine-centre-'));
  const library = path.join(home, 'library');
  writeFileSync(library, copy);
  const telegram = new Telegram();
  let isCut = false;
  const server = net.createServer((socket) => {
    if (isCut) socket.destroy();
    else new Connection(socket, telegram);
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const hangUp = () => {
    for (const { socket } of telegram.connections) socket.destroy();
  };
  return {
    telegram,
    worker(program) {
      const entry = path.join(home, 'worker.cjs');
      const given = [path.resolve(program), { library, port }].map((value) => JSON.stringify(value));
      writeFileSync(entry, `require(${JSON.stringify(AIM)}).work(${given.join(', ')});\n`);
      return entry;
    },
    binding() {
      const load = createRequire(AIM);
      const tdl = load('tdl') as TdBinding;
      (load(AIM) as { aim(binding: TdBinding, to: object): void }).aim(tdl, { library, port });
      tdl.configure({ tdjson: library, verbosityLevel: 0 });
      return tdl;
    },
    cut() {
      isCut = true;
      hangUp();
      return () => void (isCut = false);
    },
    [Symbol.dispose]() {
      hangUp();
      server.close();
      rmSync(home, { recursive: true, force: true });
    },
  };
}

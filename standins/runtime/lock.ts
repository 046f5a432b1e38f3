// The single-instance lock, one for each profile. The first instance listens on a socket; later ones send it their arguments and quit.
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { rmSync } from 'node:fs';
import net from 'node:net';
import os from 'node:os';
import path from 'node:path';

const KNOCK = `const s = require('net').connect(process.argv[1].replace('@', '\\0'), () => s.end(process.argv[2]));
s.on('error', () => process.exit(1))`;

export type Handover = (argv: string[], folder: string) => void;

/** The socket's name. Linux and Windows free it when its process ends, even after a crash. On macOS it is a file, which can stay behind. */
function nameFor(profile: string): string {
  const name = `tessarine-standin-${createHash('sha256').update(profile).digest('hex').slice(0, 24)}`;
  // Not `os.platform()`, which returns the simulated system.
  if (os.type() === 'Linux') return `\0${name}`;
  return os.type() === 'Windows_NT' ? `\\\\.\\pipe\\${name}` : path.join(os.tmpdir(), `${name}.sock`);
}

export function takeLock(profile: string, taken: Handover): boolean {
  const name = nameFor(profile);
  for (let tries = 0; tries < 3; tries++) {
    const server = net.createServer((socket) => {
      const parts: Buffer[] = [];
      socket.on('error', () => {});
      socket.on('data', (data) => parts.push(data));
      socket.on('end', () => {
        const [argv, folder] = JSON.parse(Buffer.concat(parts).toString()) as [string[], string];
        taken(argv, folder);
      });
    });
    server.on('error', () => {});
    // `listen` takes the name synchronously, so two instances that start together can't both get it.
    server.listen(name);
    if (server.listening) {
      server.unref();
      return true;
    }
    const hello = JSON.stringify([process.argv, process.cwd()]);
    if (spawnSync(process.execPath, ['-e', KNOCK, name.replace('\0', '@'), hello]).status === 0) return false;
    if (name.endsWith('.sock')) rmSync(name, { force: true });
  }
  return false;
}

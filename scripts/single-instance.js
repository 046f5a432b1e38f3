// Locks between processes of one clone. A second "npm start" would rebuild the app while its window is open, and its server would overwrite
// the data file of the first one.
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { rmSync } from 'node:fs';
import net from 'node:net';
import os from 'node:os';
import path from 'node:path';

/** The address of a lock. The system releases it when its process ends, even after a crash; only on macOS a socket file stays behind. */
function addressOf(folder) {
  const name = `tessarine-start-${createHash('sha256').update(folder).digest('hex').slice(0, 16)}`;
  if (process.platform === 'linux') return `\0${name}`;
  return process.platform === 'win32' ? `\\\\.\\pipe\\${name}` : path.join(os.tmpdir(), `${name}.sock`);
}

/**
 * Returns null for the first start in a folder. A later start gets the port of the running server, which the first start returns from
 * `sitePort`: 0 while it is still starting.
 */
export async function runningInstance(folder, sitePort) {
  const address = addressOf(folder);
  const server = net.createServer((socket) => socket.on('error', () => {}).end(String(sitePort()))).unref();
  const listen = () => once(server.listen(address), 'listening').then(() => null);
  try {
    return await listen();
  } catch (error) {
    if (error.code !== 'EADDRINUSE') throw error;
  }
  try {
    return Number(Buffer.concat(await net.connect(address).toArray()).toString()) || 0;
  } catch {
    // The process that held the lock has ended.
    if (address.endsWith('.sock')) rmSync(address, { force: true });
    return listen();
  }
}

/** Runs `work` while no other process of this clone holds the lock of that name. The others wait until it ends or its process dies. */
export async function withLock(name, work) {
  const address = addressOf(path.resolve('.cache', name));
  for (;;) {
    const waiting = new Set();
    const server = net.createServer((socket) => waiting.add(socket.on('error', () => {})));
    try {
      await once(server.listen(address), 'listening');
    } catch (error) {
      if (error.code !== 'EADDRINUSE') throw error;
      await once(net.connect(address).resume(), 'close').catch(() => {
        // The process that held the lock has ended. On macOS its socket file is left behind.
        if (address.endsWith('.sock')) rmSync(address, { force: true });
      });
      continue;
    }
    try {
      return await work();
    } finally {
      server.close();
      for (const socket of waiting) socket.destroy();
    }
  }
}

// One "npm start" for each clone. A second would build anew under the open window, and its site would overwrite the first one's file.
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { rmSync } from 'node:fs';
import net from 'node:net';
import os from 'node:os';
import path from 'node:path';

/** The system frees the name when its holder dies, however it dies; macOS alone needs a file. */
function placeOf(folder) {
  const name = `tessarine-start-${createHash('sha256').update(folder).digest('hex').slice(0, 16)}`;
  if (process.platform === 'linux') return `\0${name}`;
  return process.platform === 'win32' ? `\\\\.\\pipe\\${name}` : path.join(os.tmpdir(), `${name}.sock`);
}

/**
 * Yields null to the first start in a folder. A later one gets the port of the first one's site, as `sitePort` tells it
 * there: 0 while that start is still under way.
 */
export async function earlierStart(folder, sitePort) {
  const place = placeOf(folder);
  const server = net.createServer((socket) => socket.on('error', () => {}).end(String(sitePort()))).unref();
  const listen = () => once(server.listen(place), 'listening').then(() => null);
  try {
    return await listen();
  } catch (error) {
    if (error.code !== 'EADDRINUSE') throw error;
  }
  try {
    return Number(Buffer.concat(await net.connect(place).toArray()).toString()) || 0;
  } catch {
    // Its holder is gone.
    if (place.endsWith('.sock')) rmSync(place, { force: true });
    return listen();
  }
}

/** Works alone among this clone's processes under that name; the others wait until it is done, or its process is gone. */
export async function alone(name, work) {
  const place = placeOf(path.resolve('.cache', name));
  for (;;) {
    const waiting = new Set();
    const server = net.createServer((socket) => waiting.add(socket.on('error', () => {})));
    try {
      await once(server.listen(place), 'listening');
    } catch (error) {
      if (error.code !== 'EADDRINUSE') throw error;
      await once(net.connect(place).resume(), 'close').catch(() => {
        // Its holder is gone, and on macOS its file is not.
        if (place.endsWith('.sock')) rmSync(place, { force: true });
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

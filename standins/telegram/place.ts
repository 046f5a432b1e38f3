import { createHash } from 'node:crypto';
import os from 'node:os';
import path from 'node:path';

/** Where a worker hears commands: a name that follows from its data folder, so nobody needs to be told of it. */
export function placeOf(dataRoot: string): string {
  const name = `tessarine-telegram-${createHash('sha256').update(path.resolve(dataRoot)).digest('hex').slice(0, 16)}`;
  if (process.platform === 'linux') return `\0${name}`;
  return process.platform === 'win32' ? `\\\\.\\pipe\\${name}` : path.join(os.tmpdir(), `${name}.sock`);
}

import { createHash } from 'node:crypto';
import path from 'node:path';

/** Where a worker hears commands: a name that follows from its data folder, so nobody needs to be told of it. */
export function placeOf(dataRoot: string): string {
  const name = `tessarine-telegram-${createHash('sha256').update(path.resolve(dataRoot)).digest('hex').slice(0, 16)}`;
  if (process.platform === 'linux') return `\0${name}`;
  // The user's own folder for such files is unknown to the worker: it gets a bare environment.
  return process.platform === 'win32' ? `\\\\.\\pipe\\${name}` : `/tmp/${name}.sock`;
}

import { createHash } from 'node:crypto';
import path from 'node:path';

/** The socket on which a worker takes commands. Its name follows from the data folder, so that tests can find it. */
export function commandSocket(dataRoot: string): string {
  const name = `tessarine-telegram-${createHash('sha256').update(path.resolve(dataRoot)).digest('hex').slice(0, 16)}`;
  if (process.platform === 'linux') return `\0${name}`;
  // `os.tmpdir()` would differ in the worker, whose environment has almost no variables.
  return process.platform === 'win32' ? `\\\\.\\pipe\\${name}` : `/tmp/${name}.sock`;
}

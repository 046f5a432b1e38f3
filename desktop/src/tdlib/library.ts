// Finds TDLib. It has a package for each system, and npm installs only the one that fits.
import { existsSync, readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import path from 'node:path';

const FILES: Partial<Record<string, string>> = { darwin: 'libtdjson.dylib', linux: 'libtdjson.so', win32: 'tdjson.dll' };

const packageFor = (platform: string, arch: string): string =>
  `@prebuilt-tdlib/${platform}-${arch}${platform === 'linux' ? '-glibc' : ''}/package.json`;

/** The operating system can't load a library from inside the app's archive, so it is in a folder beside it. */
export const unpacked = (file: string): string => file.replace(/([/\\][^/\\]+\.asar)(?=[/\\])/, '$1.unpacked');

/** TDLib's path and version, or null if it isn't installed. */
export function findLibrary(): { file: string; version: string } | null {
  try {
    const about = createRequire(path.join(__dirname, 'library.cjs')).resolve(packageFor(process.platform, process.arch));
    const { tdlib } = JSON.parse(readFileSync(about, 'utf8')) as { tdlib: { version: string } };
    const file = unpacked(path.join(path.dirname(about), FILES[process.platform] ?? ''));
    return existsSync(file) ? { file, version: tdlib.version } : null;
  } catch {
    return null;
  }
}

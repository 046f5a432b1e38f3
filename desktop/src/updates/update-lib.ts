// Checks the signature of a release, and replaces a macOS bundle. Nothing here uses Electron.
import { execFile } from 'node:child_process';
import { createPublicKey, verify } from 'node:crypto';
import { renameSync } from 'node:fs';
import { access, constants, readdir } from 'node:fs/promises';
import path from 'node:path';
import { promisify } from 'node:util';
import { isRecord } from '../lib';
import { MAC_TOOLS } from './mac-tools';

export interface UpdateFile {
  /** Base64 of the SHA-512 of the file's bytes. */
  sha512: string;
  size: number;
}

/** A release: its version and its files. The list is signed with the release key. */
export interface UpdateList {
  version: string;
  files: Record<string, UpdateFile>;
}

export interface NamedFile extends UpdateFile {
  name: string;
}

/** The platform's update feed, as the update client reads it. It isn't signed. */
export interface Feed {
  version: string;
  files: readonly { url: string; sha512: string }[];
}

export const MAX_FILE_BYTES = 600 * 1024 * 1024;

const VERSION = /^[0-9]+\.[0-9]+\.[0-9]+$/;
// A name has no separator and no leading dot, so it can't lead out of its folder.
const NAME = /^[A-Za-z0-9][A-Za-z0-9._-]{0,120}$/;
const SHA512 = /^[A-Za-z0-9+/]{86}==$/;

const isFile = (value: unknown): value is UpdateFile =>
  isRecord(value) &&
  typeof value['sha512'] === 'string' &&
  SHA512.test(value['sha512']) &&
  Number.isSafeInteger(value['size']) &&
  Number(value['size']) > 0 &&
  Number(value['size']) <= MAX_FILE_BYTES;

const isList = (value: unknown): value is UpdateList =>
  isRecord(value) &&
  typeof value['version'] === 'string' &&
  VERSION.test(value['version']) &&
  isRecord(value['files']) &&
  Object.entries(value['files']).every(([name, file]) => NAME.test(name) && isFile(file));

/** Checks the signature before anything is parsed. */
export function readList(bytes: Uint8Array, signature: string, publicKey: string): UpdateList {
  const key = createPublicKey({ key: Buffer.from(publicKey, 'base64'), format: 'der', type: 'spki' });
  const signed = Buffer.from(signature.trim(), 'base64');
  if (signed.length !== 64 || !verify(null, bytes, key, signed)) throw new Error('the update list is not signed with the release key');
  const list: unknown = JSON.parse(Buffer.from(bytes).toString('utf8'));
  if (!isList(list)) throw new Error('the update list is malformed');
  return list;
}

export const listCovers = (list: UpdateList, feed: Feed): boolean =>
  feed.version === list.version &&
  feed.files.length > 0 &&
  feed.files.every(({ url, sha512 }) => Object.hasOwn(list.files, url) && list.files[url]?.sha512 === sha512);

function fileEndingIn(list: UpdateList, end: string): NamedFile | null {
  const name = Object.keys(list.files).find((each) => each.endsWith(end));
  return name === undefined ? null : { name, ...list.files[name]! };
}

export const macArchive = (list: UpdateList, arch: string): NamedFile | null =>
  fileEndingIn(list, arch === 'arm64' ? '-mac-arm64.zip' : '-mac-x64.zip');

export const windowsInstaller = (list: UpdateList): NamedFile | null => fileEndingIn(list, `-Setup-${list.version}.exe`);

/** For ".../Name.app/Contents/MacOS/Name" this is ".../Name.app". */
export const bundleOf = (execPath: string): string => path.resolve(execPath, '../../..');

// These folders are beside the bundle, and so on the same volume: replacing it only takes renames.
const beside = (bundle: string, end: string) => path.join(path.dirname(bundle), `.${path.basename(bundle)}.${end}`);
export const stagingOf = (bundle: string): string => beside(bundle, 'update');
export const previousOf = (bundle: string): string => beside(bundle, 'previous');

/** Whether the app can replace its own bundle. It can't on a disk image, nor in the read-only copy from which macOS runs a new download. */
export async function replaceable(bundle: string): Promise<boolean> {
  if (!bundle.endsWith('.app') || bundle.startsWith('/Volumes/') || bundle.includes('/AppTranslocation/')) return false;
  const writable = [path.dirname(bundle), bundle].map((folder) => access(folder, constants.W_OK));
  return Promise.all(writable).then(
    () => true,
    () => false,
  );
}

export async function unpackedApp(staging: string): Promise<string> {
  const entries = await readdir(staging, { withFileTypes: true });
  const apps = entries.filter((entry) => entry.isDirectory() && entry.name.endsWith('.app'));
  if (apps.length !== 1) throw new Error('the archive does not hold exactly one application');
  return path.join(staging, apps[0]!.name);
}

/** Uses the system's `rm`: Electron's `fs` takes the archive in a bundle for a folder, and doesn't delete it. */
export const removeFolder = (folder: string): Promise<unknown> => promisify(execFile)(MAC_TOOLS.remove, ['-rf', '--', folder]);

/** Replaces the running app's bundle with the new one. The running app no longer needs its files there. */
export async function swap(bundle: string, fresh: string): Promise<void> {
  const previous = previousOf(bundle);
  await removeFolder(previous);
  // Both renames are synchronous: if the process ended between them, there would be no app.
  renameSync(bundle, previous);
  try {
    renameSync(fresh, bundle);
  } catch (error) {
    renameSync(previous, bundle);
    throw error;
  }
}

/** Deletes what earlier updates have left. If that fails, the next start tries again. */
export async function removeLeftovers(bundle: string): Promise<void> {
  for (const folder of [previousOf(bundle), stagingOf(bundle)]) await removeFolder(folder).catch(() => {});
}

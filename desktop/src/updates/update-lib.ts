// What makes a release trustworthy, and how a macOS bundle is exchanged: files and bytes only, nothing of the runtime.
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

/** One release: its version and the files that its maker signed for. */
export interface UpdateList {
  version: string;
  files: Record<string, UpdateFile>;
}

export interface NamedFile extends UpdateFile {
  name: string;
}

/** What the auto-update client reads in its platform's feed. Nobody has signed it. */
export interface Feed {
  version: string;
  files: readonly { url: string; sha512: string }[];
}

export const MAX_FILE_BYTES = 600 * 1024 * 1024;

const VERSION = /^[0-9]+\.[0-9]+\.[0-9]+$/;
// No separator and no leading point: a name leads nowhere but into its folder.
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

/** Nothing is parsed before its signature has passed. */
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

/** ".../Name.app/Contents/MacOS/Name" lies in ".../Name.app". */
export const bundleOf = (execPath: string): string => path.resolve(execPath, '../../..');

// Beside the bundle, on its volume: renaming is all that the exchange takes.
const beside = (bundle: string, end: string) => path.join(path.dirname(bundle), `.${path.basename(bundle)}.${end}`);
export const stagingOf = (bundle: string): string => beside(bundle, 'update');
export const previousOf = (bundle: string): string => beside(bundle, 'previous');

/** Not from a disk image, nor from the read-only copy in which macOS runs what was just downloaded. */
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

/** By the system's own tool: in this process Node takes the archive in a bundle for a folder, and leaves it behind. */
export const removeFolder = (folder: string): Promise<unknown> => promisify(execFile)(MAC_TOOLS.remove, ['-rf', '--', folder]);

/** Puts the fresh bundle in the place of the running one, which needs its old path no more. */
export async function swap(bundle: string, fresh: string): Promise<void> {
  const previous = previousOf(bundle);
  await removeFolder(previous);
  // Nothing may come between the two: whoever ends the app there leaves no app behind.
  renameSync(bundle, previous);
  try {
    renameSync(fresh, bundle);
  } catch (error) {
    renameSync(previous, bundle);
    throw error;
  }
}

/** What cannot go now goes at the next start. */
export async function removeLeftovers(bundle: string): Promise<void> {
  for (const folder of [previousOf(bundle), stagingOf(bundle)]) await removeFolder(folder).catch(() => {});
}

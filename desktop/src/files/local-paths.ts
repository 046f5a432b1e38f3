// Checks the paths that come from the page. Links are resolved first: what counts is where a path really leads.
import { constants } from 'node:fs';
import type { FileHandle } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, resolve, sep } from 'node:path';
import type { FileRoots } from '../bridge/bridge';
import { codeOf } from '../lib';
import { lstat, open, realpath } from './disk';
import { MAX_PATH, onForeignShare } from './path-text';

export const OUTSIDE = 'path outside the allowed folders';

const outside = () => new Error(OUTSIDE);
export const isOutside = (error: unknown) => error instanceof Error && error.message === OUTSIDE;

/** Resolves links like `realpath`, but the last parts of the path need not exist. */
export async function realish(path: string): Promise<string> {
  if (path.length > MAX_PATH) throw outside();
  const missing: string[] = [];
  // Resolve ".." in the text first: after a link it means the link's own folder, not the parent of its target.
  for (let current = resolve(path); ; current = dirname(current)) {
    try {
      return join(await realpath(current), ...missing);
    } catch (error) {
      // A part without read access could be a link to anywhere. A missing part can't be a link.
      if (codeOf(error) === 'EACCES' || codeOf(error) === 'EPERM' || dirname(current) === current) throw outside();
      missing.unshift(basename(current));
    }
  }
}

export function under(child: string, root: string, rootItself: boolean): boolean {
  if (child === root) return rootItself;
  return child.startsWith(root.endsWith(sep) ? root : root + sep);
}

/** The real path if it is inside one of the roots, or null. */
export async function confineTo(path: unknown, roots: readonly string[], rootItself = false): Promise<string | null> {
  if (typeof path !== 'string' || path.includes('\0') || !isAbsolute(path)) return null;
  // The name of a device or of an alternate data stream would look like a file that doesn't exist yet.
  if (
    process.platform === 'win32' &&
    resolve(path)
      .split(sep)
      .some((part, at) => badWindowsSegment(part, at === 0))
  )
    return null;
  try {
    const resolving = Promise.all(roots.map(realish));
    if (onForeignShare(path, roots) && onForeignShare(path, await resolving)) return null;
    const [real, realRoots] = await Promise.all([realish(path), resolving]);
    return realRoots.some((root) => under(real, root, rootItself)) ? real : null;
  } catch {
    return null;
  }
}

export async function confine(roots: FileRoots, path: unknown, rootItself = false): Promise<string> {
  const real = await confineTo(path, [roots.opened, roots.telegram], rootItself);
  if (real === null) throw outside();
  return real;
}

/** Opens a checked file for reading. Refuses it if the file, or a folder above it, was replaced by a link since the check. */
export async function openChecked(real: string): Promise<{ handle: FileHandle; size: number }> {
  // With O_NONBLOCK, opening a named pipe doesn't wait until another program writes to it.
  const handle = await open(real, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0));
  try {
    const [named, opened, now] = await Promise.all([lstat(real, { bigint: true }), handle.stat({ bigint: true }), realpath(real)]);
    if (!opened.isFile()) throw Object.assign(new Error('not a file'), { code: 'ENOENT' });
    if (named.isSymbolicLink() || named.ino !== opened.ino || named.dev !== opened.dev || now !== real) throw outside();
    return { handle, size: Number(opened.size) };
  } catch (error) {
    await handle.close();
    throw error;
  }
}

const TYPES = new Map(
  Object.entries({
    jpg: 'image/jpeg',
    jpeg: 'image/jpeg',
    png: 'image/png',
    gif: 'image/gif',
    webp: 'image/webp',
    heic: 'image/heic',
    mp4: 'video/mp4',
    m4v: 'video/mp4',
    mov: 'video/quicktime',
    webm: 'video/webm',
    mkv: 'video/x-matroska',
    ogg: 'audio/ogg',
    oga: 'audio/ogg',
    opus: 'audio/ogg',
    mp3: 'audio/mpeg',
    m4a: 'audio/mp4',
    aac: 'audio/aac',
    wav: 'audio/wav',
    tgs: 'application/gzip',
    pdf: 'application/pdf',
    zip: 'application/zip',
  }),
);

/** The content type by extension. No file gets a type that could run scripts, such as HTML or SVG. */
export function contentType(name: string): string {
  const dot = name.lastIndexOf('.');
  return (dot < 0 ? undefined : TYPES.get(name.slice(dot + 1).toLowerCase())) ?? 'application/octet-stream';
}

/** Windows' names of devices. They open the device in any folder and with any extension. */
const RESERVED = /^(con|prn|aux|nul|conin\$|conout\$|(com|lpt)[0-9\u00b9\u00b2\u00b3])(\..*)?$/is;
/** Windows limits the length of the whole path, so a name must leave room for the folders above it. */
const MAX_NAME = 120;

/** Returns a file name that every supported system accepts. A long name is shortened, but keeps its extension. */
export function safeName(name: unknown, mostBytes = MAX_NAME): string {
  const plain = Array.from(String(name ?? ''), (char) => (char < ' ' || char === '/' || char === '\\' ? '_' : char))
    .join('')
    .trim();
  const found = /\.\w{1,10}(?=[. ]*$)/.exec(plain);
  const ending = found?.[0] ?? '';
  let kept = '';
  let bytes = ending.length;
  for (const char of plain.slice(0, found?.index)) {
    bytes += Buffer.byteLength(char);
    if (bytes > mostBytes || kept.length + char.length + ending.length > MAX_NAME) break;
    kept += char;
  }
  // On Windows a colon names an alternate data stream, and dots and spaces at the end are dropped.
  let result = (kept + ending).replaceAll(':', '_').replace(/[. ]+$/, '');
  // Other systems allow these characters, so a colleague's file may have them in its name.
  if (process.platform === 'win32') result = result.replace(/[<>"|?*]/g, '_');
  if (RESERVED.test(result.trim())) result = `_${result}`;
  return /^\.*$/.test(result.trim()) ? 'file' : result;
}

/** Whether a part of a path has a special meaning on Windows, such as a device, and doesn't name a file or folder. */
export function badWindowsSegment(segment: string, first: boolean): boolean {
  if (first && /^[a-z]:$/i.test(segment)) return false;
  return /[. ]$/.test(segment) || segment.includes(':') || RESERVED.test(segment.trim());
}

export function absoluteFrom(segments: readonly string[], separator: string): string {
  const drive = separator === '\\' && /^[a-z]:$/i.test(segments[0] ?? '');
  if (!drive) return separator + segments.join(separator);
  // "C:" alone would mean the drive's current folder.
  return segments.length === 1 ? `${segments[0]}\\` : segments.join('\\');
}

// Which paths the page may name, and what their names mean. A path counts as the place it really leads to, never as its text.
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

/** The real form of a path whose last parts need not exist. */
export async function realish(path: string): Promise<string> {
  if (path.length > MAX_PATH) throw outside();
  const missing: string[] = [];
  // As text first: a link followed by ".." is the link's own folder, wherever the link leads.
  for (let current = resolve(path); ; current = dirname(current)) {
    try {
      return join(await realpath(current), ...missing);
    } catch (error) {
      // What may not be looked at could be anything; what does not exist cannot lead away.
      if (codeOf(error) === 'EACCES' || codeOf(error) === 'EPERM' || dirname(current) === current) throw outside();
      missing.unshift(basename(current));
    }
  }
}

export function under(child: string, root: string, rootItself: boolean): boolean {
  if (child === root) return rootItself;
  return child.startsWith(root.endsWith(sep) ? root : root + sep);
}

/** The real path when it lies inside one of the roots. */
export async function confineTo(path: unknown, roots: readonly string[], rootItself = false): Promise<string | null> {
  if (typeof path !== 'string' || path.includes('\0') || !isAbsolute(path)) return null;
  // A device or a second stream of a file would pass as a file that doesn't exist yet.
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

/** Opens a confined file for reading. A link put in its way since the check, in any folder above it too, is refused. */
export async function openChecked(real: string): Promise<{ handle: FileHandle; size: number }> {
  // Without waiting: opening a named pipe for reading would otherwise hang until somebody writes to it.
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

/** By extension alone. Nothing gets a type under which it could run, such as HTML or SVG. */
export function contentType(name: string): string {
  const dot = name.lastIndexOf('.');
  return (dot < 0 ? undefined : TYPES.get(name.slice(dot + 1).toLowerCase())) ?? 'application/octet-stream';
}

/** The device names of Windows: they open a device whatever folder or extension they are given. */
const RESERVED = /^(con|prn|aux|nul|conin\$|conout\$|(com|lpt)[0-9\u00b9\u00b2\u00b3])(\..*)?$/is;
/** With the folders above it, Windows takes little more than this many letters. */
const MAX_NAME = 120;

/** A file name that every supported system accepts. However long the given one is, its ending still says what the file is. */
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
  // A colon would name a second stream of the file, and Windows drops dots and spaces at the end.
  let result = (kept + ending).replaceAll(':', '_').replace(/[. ]+$/, '');
  // Ordinary characters elsewhere, so a colleague's file may well have them.
  if (process.platform === 'win32') result = result.replace(/[<>"|?*]/g, '_');
  if (RESERVED.test(result.trim())) result = `_${result}`;
  return /^\.*$/.test(result.trim()) ? 'file' : result;
}

/** Whether Windows would read a part of a path as something else than a file or folder of that name. */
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

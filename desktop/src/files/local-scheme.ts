// Serves local files to the image, audio and video elements of the main window's page, and to nothing else.
import type { FileHandle } from 'node:fs/promises';
import { sep } from 'node:path';
import type { CustomScheme, WebContents } from 'electron';
import type { FileRoots } from '../bridge/bridge';
import { APP_ORIGIN, FILE_SCHEME } from '../config';
import { absoluteFrom, badWindowsSegment, confineTo, contentType, isOutside, openChecked, realish } from './local-paths';
import { onForeignShare } from './path-text';
import { isPicked, pickedPaths } from './picked-videos';

export const SCHEME: CustomScheme = {
  scheme: FILE_SCHEME,
  privileges: { standard: true, secure: true, supportFetchAPI: true, stream: true, corsEnabled: true },
};

/** The first piece is small, so that a seek is answered at once. The following ones get larger. */
const FIRST_PIECE = 64 * 1024;
const MAX_PIECE = 512 * 1024;

/** The path in an address, or null if the address is malformed or ambiguous. */
function pathIn(url: unknown, win: boolean): string | null {
  const [, host, path] = (typeof url === 'string' && /^tsr-file:\/\/([^/?#]*)(\/[^?#]*)(?:[?#].*)?$/is.exec(url)) || [];
  if (host?.toLowerCase() !== 'local' || path === undefined) return null;
  const segments: string[] = [];
  for (const piece of path.slice(1).split('/')) {
    let segment: string;
    try {
      segment = decodeURIComponent(piece);
    } catch {
      return null;
    }
    if (segment === '.' || segment === '..' || /[/\\\0]/.test(segment)) return null;
    if (win && badWindowsSegment(segment, segments.length === 0)) return null;
    segments.push(segment);
  }
  return absoluteFrom(segments, sep);
}

/** The real path to serve: a file in the app's own two folders, or a video in any folder that the user has just picked. */
export async function resolveLocal(
  url: unknown,
  roots: FileRoots,
  { win = process.platform === 'win32', now = Date.now() }: { win?: boolean; now?: number } = {},
): Promise<string | null> {
  const path = pathIn(url, win);
  if (path === null) return null;
  const own = await confineTo(path, [roots.opened, roots.telegram]);
  if (own !== null) return own;
  if (!contentType(path).startsWith('video/') || onForeignShare(path, pickedPaths())) return null;
  const real = await realish(path).catch(() => null);
  return real !== null && isPicked(real, now) ? real : null;
}

/** Whether the headers of a request name no other sender than the app's own page. */
export function fromApp(request: Pick<Request, 'headers' | 'referrer'>): boolean {
  const origin = request.headers.get('origin');
  if (origin === 'null') return false;
  return [origin, request.headers.get('referer'), request.referrer]
    .filter((from) => from && from !== 'about:client' && from !== 'null')
    .every((from) => from === APP_ORIGIN || from?.startsWith(`${APP_ORIGIN}/`));
}

/** Whether a request comes from the page's main frame. Mini apps in other frames share its session, and could fake the headers. */
export function fromMainFrame(
  details: { webContentsId?: number | undefined; frame?: unknown } | null | undefined,
  contents: Pick<WebContents, 'id' | 'mainFrame' | 'isDestroyed'> | null | undefined,
): boolean {
  if (!details?.frame || !contents || contents.isDestroyed()) return false;
  return details.webContentsId === contents.id && details.frame === contents.mainFrame;
}

/** The first and the last byte to serve, or null if the range is invalid. */
export function parseRange(header: string, size: number): [start: number, end: number] | null {
  const [, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/.exec(header.trim()) ?? [];
  if (first === '' && last === '') return null;
  const [start, end] =
    first === ''
      ? [Math.max(0, size - Number(last)), size - 1]
      : [Number(first), last === '' ? size - 1 : Math.min(Number(last), size - 1)];
  return start > end || start >= size ? null : [start, end];
}

function stream(handle: FileHandle, start: number, end: number): ReadableStream<Uint8Array> {
  let at = start;
  let piece = FIRST_PIECE;
  return new ReadableStream<Uint8Array>(
    {
      async pull(controller) {
        const wanted = Math.min(piece, end + 1 - at);
        piece = Math.min(2 * piece, MAX_PIECE);
        try {
          const { bytesRead, buffer } = await handle.read(new Uint8Array(wanted), 0, wanted, at);
          // The length has already been sent. If the file has become shorter, the stream must fail instead of ending.
          if (bytesRead === 0) throw new Error('the file ended early');
          at += bytesRead;
          controller.enqueue(buffer.subarray(0, bytesRead));
          if (at > end) {
            await handle.close();
            controller.close();
          }
        } catch (error) {
          await handle.close().catch(() => {});
          controller.error(error);
        }
      },
      cancel: () => handle.close(),
    },
    { highWaterMark: 1 },
  );
}

const refusal = (status: number) => new Response(null, { status });

export async function handleLocalFile(request: Request, roots: FileRoots): Promise<Response> {
  if (request.method !== 'GET' && request.method !== 'HEAD') return refusal(405);
  if (!fromApp(request)) return refusal(403);
  const real = await resolveLocal(request.url, roots);
  if (real === null) return refusal(403);
  const opened = await openChecked(real).catch((error: unknown) => refusal(isOutside(error) ? 403 : 404));
  if (opened instanceof Response) return opened;
  const { handle, size } = opened;
  let streams = false;
  try {
    const headers = new Headers({
      'Content-Type': contentType(real),
      'Accept-Ranges': 'bytes',
      'X-Content-Type-Options': 'nosniff',
      'Content-Security-Policy': 'sandbox',
      'Cache-Control': 'no-store',
      'Access-Control-Allow-Origin': APP_ORIGIN,
    });
    const asked = request.headers.get('range');
    const range = asked === null ? null : parseRange(asked, size);
    if (asked !== null && range === null) {
      headers.set('Content-Range', `bytes */${size}`);
      return new Response(null, { status: 416, headers });
    }
    const [start, end] = range ?? [0, size - 1];
    if (range) headers.set('Content-Range', `bytes ${start}-${end}/${size}`);
    headers.set('Content-Length', String(end - start + 1));
    const status = range ? 206 : 200;
    streams = request.method === 'GET' && size > 0;
    return new Response(streams ? stream(handle, start, end) : null, { status, headers });
  } finally {
    if (!streams) await handle.close();
  }
}

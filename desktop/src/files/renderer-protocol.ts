import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { net, protocol } from 'electron';
import { APP_SCHEME, DEFAULT_BASE_URL } from '../config';
import { SCHEME } from './local-scheme';
import { cspFor } from '../policy';

const HOST = 'tessarine';
const POLICY = cspFor(new URL(DEFAULT_BASE_URL).host);

export const MIME: Readonly<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.map': 'application/json; charset=utf-8',
  '.txt': 'text/plain; charset=utf-8',
  '.wasm': 'application/wasm',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.svg': 'image/svg+xml',
  '.ico': 'image/x-icon',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
  '.otf': 'font/otf',
  '.mp3': 'audio/mpeg',
  '.ogg': 'audio/ogg',
  '.wav': 'audio/wav',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
};

/** Must run once, before Electron is ready. */
export function registerSchemes(): void {
  const privileges = { standard: true, secure: true, supportFetchAPI: true, stream: true };
  protocol.registerSchemesAsPrivileged([{ scheme: APP_SCHEME, privileges }, SCHEME]);
}

/** The file for the path of an address, or null if it would be outside the folder. */
export function resolveAppPath(urlPath: string, rendererDir: string): string | null {
  let decoded: string;
  try {
    decoded = decodeURIComponent(urlPath.replace(/[?#].*$/s, ''));
  } catch {
    return null;
  }
  if (/[\0\\]/.test(decoded) || decoded.split('/').includes('..')) return null;
  const root = path.resolve(rendererDir);
  const file = path.resolve(root, path.posix.normalize(`/${decoded}`).slice(1) || 'index.html');
  return file.startsWith(root + path.sep) ? file : null;
}

const notFound = () => new Response('Not found', { status: 404, headers: { 'Content-Type': 'text/plain' } });

/** Answers the page's requests for its own files, and nothing else. */
export async function handleApp(request: Request, rendererDir: string): Promise<Response> {
  try {
    const { host, pathname } = new URL(request.url);
    const file = resolveAppPath(pathname, rendererDir);
    // The URL parser lower-cases the host only for the web's own schemes.
    if (!file || host.toLowerCase() !== HOST || (request.method !== 'GET' && request.method !== 'HEAD')) return notFound();
    // `net.fetch` can read files in the app's archive, and serves byte ranges.
    const answer = await net.fetch(pathToFileURL(file).href, { headers: request.headers });
    if (!answer.ok) return notFound();
    const headers = new Headers(answer.headers);
    headers.set('Content-Type', MIME[path.extname(file).toLowerCase()] ?? 'application/octet-stream');
    // Workers don't inherit the policy of the start page, so it is sent with every file.
    headers.set('Content-Security-Policy', POLICY);
    if (request.method === 'GET') return new Response(answer.body, { status: answer.status, headers });
    await answer.body?.cancel();
    return new Response(null, { status: answer.status, headers });
  } catch {
    return notFound();
  }
}

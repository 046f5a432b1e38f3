// What the site serves to anybody's browser: its small pages, its pictures and the release folder.
import { createReadStream, type Stats, statSync } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import path from 'node:path';
import { pipeline } from 'node:stream';

const TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.png': 'image/png',
  '.yml': 'text/yaml; charset=utf-8',
  '.zip': 'application/zip',
};
const SECURITY = {
  'content-security-policy': "default-src 'self'; base-uri 'none'; form-action 'self'",
  'x-content-type-options': 'nosniff',
};
/** Installed apps must never act on an old one. */
const FRESH = /^(latest.*\.yml|update\.json(\.sig)?|index\.html)$/;

const PAGES: Readonly<Record<string, string>> = {
  '/': 'Tessarine',
  '/chat': 'The chats of the organisation open here.',
  '/invite': 'The invitation opens here.',
  '/password/reset': 'The new password is chosen here.',
};

/** The bytes that are asked for: all of them, or the one range that fits. */
function rangeOf(header: string | undefined, size: number): { start: number; end: number } | null {
  const [, from = '', to = ''] = /^bytes=(\d*)-(\d*)$/.exec(header ?? '') ?? [];
  if (!from && !to) return null;
  const start = from ? Number(from) : Math.max(0, size - Number(to));
  const end = from && to ? Math.min(Number(to), size - 1) : size - 1;
  return start <= end ? { start, end } : null;
}

export interface StaticFolders {
  /** Served at /images/. */
  images: string;
  /** Served at /desktop/, as the release tool writes it. */
  releases: string;
}

/** Answers what belongs to it; false leaves the request to the API. */
export function serveStatic({ images, releases }: StaticFolders) {
  const fileOf = (pathname: string): string | null => {
    const [, folder, name] = /^\/(images|desktop)\/([A-Za-z0-9][\w.-]*)?$/.exec(pathname) ?? [];
    if (!folder) return null;
    return folder === 'images' ? path.join(images, name ?? '') : path.join(releases, name ?? 'index.html');
  };
  const found = (file: string): Stats | null => {
    const status = statSync(file, { throwIfNoEntry: false });
    return status?.isFile() ? status : null;
  };

  return (request: IncomingMessage, response: ServerResponse): boolean => {
    const { pathname } = new URL(request.url ?? '/', 'http://site');
    const text = Object.hasOwn(PAGES, pathname) ? PAGES[pathname] : undefined;
    if (text === undefined && !/^\/(images|desktop)\//.test(pathname)) return false;
    if (request.method !== 'GET' && request.method !== 'HEAD') {
      response.writeHead(405, SECURITY).end();
      return true;
    }
    if (text !== undefined) {
      response.writeHead(200, { ...SECURITY, 'content-type': TYPES['.html'] });
      response.end(`<!doctype html><html lang="en"><meta charset="utf-8"><title>Tessarine</title><p>${text}</p></html>`);
      return true;
    }
    const file = fileOf(pathname);
    const status = file && found(file);
    if (!file || !status) {
      response.writeHead(404, SECURITY).end();
      return true;
    }
    const range = rangeOf(request.headers.range, status.size);
    const { start, end } = range ?? { start: 0, end: status.size - 1 };
    response.writeHead(range ? 206 : 200, {
      ...SECURITY,
      'content-type': TYPES[path.extname(file)] ?? 'application/octet-stream',
      'content-length': end - start + 1,
      'cache-control': FRESH.test(path.basename(file)) ? 'no-store' : 'max-age=3600',
      'accept-ranges': 'bytes',
      ...(range && { 'content-range': `bytes ${start}-${end}/${status.size}` }),
    });
    if (request.method === 'HEAD' || status.size === 0) response.end();
    else pipeline(createReadStream(file, { start, end }), response, () => {});
    return true;
  };
}

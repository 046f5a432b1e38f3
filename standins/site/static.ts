// The site's public files: small pages, images and the release folder.
import { randomUUID } from 'node:crypto';
import { createReadStream, type Stats, statSync } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import path from 'node:path';
import { pipeline } from 'node:stream';

/**
 * Looked up by the extension exactly as written; any other extension is sent as
 * `application/octet-stream`.
 */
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
/** Files that must not be cached, because an old one would hide an update. */
const FRESH = /^(latest.*\.yml|update\.json(\.sig)?|index\.html)$/;

/**
 * Paths must match exactly, so `/chat/` is no page. The texts go into the HTML as they stand, so
 * markup characters in them must be escaped here.
 */
const PAGES: Readonly<Record<string, string>> = {
  '/': 'Tessarine',
  '/chat': 'The chats of the organisation open here.',
  '/invite': 'The invitation opens here.',
  '/password/reset': 'The new password is chosen here.',
};

/**
 * Both ends are inclusive, as in `Content-Range` and `createReadStream`: 2 to 4 is three bytes.
 */
interface Range {
  start: number;
  end: number;
}

/** Parses a `Range` header. If the list is empty, the whole file is sent. */
function rangesOf(header: string | undefined, size: number): Range[] {
  // A missing header or one in another form gives an empty list, which also passes the check at
  // the end.
  const asked = /^bytes=([\d, -]+)$/.exec(header ?? '')?.[1]?.split(',') ?? [];
  const ranges = asked.map((part) => {
    const [from = '', to = ''] = part.trim().split('-');
    // Without a first number the range counts from the end: `-2` of 10 bytes starts at 8 and runs
    // to 9.
    const start = from ? Number(from) : size - Number(to);
    return { start, end: from && to ? Math.min(Number(to), size - 1) : size - 1 };
  });
  // One impossible range discards the whole list. This also covers a suffix longer than the file,
  // whose start is negative, and numbers that don't parse, because comparisons with NaN are false.
  // An empty file never gets a range, as its last offset would be -1.
  return ranges.every(({ start, end }) => start >= 0 && start <= end) ? ranges : [];
}

/** Streams several ranges of a file. Update clients request them if they already have most of the file. */
async function* parts(file: string, ranges: Range[], size: number, boundary: string): AsyncGenerator<Uint8Array | string> {
  for (const [at, { start, end }] of ranges.entries()) {
    // The line break before a boundary ends the previous part's bytes, so the first boundary has
    // none.
    yield `${at ? '\r\n' : ''}--${boundary}\r\nContent-Range: bytes ${start}-${end}/${size}\r\n\r\n`;
    // The next range is opened only when this one has been read to its end, which keeps the parts
    // in the order requested.
    yield* createReadStream(file, { start, end });
  }
  yield `\r\n--${boundary}--\r\n`;
}

export interface StaticFolders {
  /** Served at /images/. */
  images: string;
  /** Served at /desktop/, as `publish` writes it. */
  releases: string;
}

/** Returns a handler for the static files. It returns false for requests that belong to the API. */
export function serveStatic({ images, releases }: StaticFolders) {
  // A name can contain no slash or percent sign and can't begin with a dot, so the path stays
  // directly inside its folder.
  const fileOf = (pathname: string): string | null => {
    const [, folder, name] = /^\/(images|desktop)\/([A-Za-z0-9][\w.-]*)?$/.exec(pathname) ?? [];
    if (!folder) return null;
    return folder === 'images' ? path.join(images, name ?? '') : path.join(releases, name ?? 'index.html');
  };
  // Directories count as not found, which is what `/images/` without a name comes to.
  const found = (file: string): Stats | null => {
    const status = statSync(file, { throwIfNoEntry: false });
    return status?.isFile() ? status : null;
  };

  return (request: IncomingMessage, response: ServerResponse): boolean => {
    // The request holds only a path, so parsing needs some host; it is not used. Parsing also
    // drops the query and resolves `..` segments.
    const { pathname } = new URL(request.url ?? '/', 'http://site');
    const text = Object.hasOwn(PAGES, pathname) ? PAGES[pathname] : undefined;
    // Nothing has been written to the response yet, so the caller can still answer it.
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
    const ranges = rangesOf(request.headers.range, status.size);
    const headers = {
      ...SECURITY,
      'content-type': TYPES[path.extname(file)] ?? 'application/octet-stream',
      'cache-control': FRESH.test(path.basename(file)) ? 'no-store' : 'max-age=3600',
      'accept-ranges': 'bytes',
    };
    if (ranges.length > 1) {
      const boundary = randomUUID();
      response.writeHead(206, { ...headers, 'content-type': `multipart/byteranges; boundary=${boundary}` });
      // `pipeline` requires a callback and destroys the streams on failure, for instance when the
      // client disconnects halfway.
      pipeline(parts(file, ranges, status.size, boundary), response, () => {});
      return true;
    }
    // For an empty file `end` is -1, which makes the content length 0.
    const { start, end } = ranges[0] ?? { start: 0, end: status.size - 1 };
    response.writeHead(ranges.length ? 206 : 200, {
      ...headers,
      'content-length': end - start + 1,
      ...(ranges.length && { 'content-range': `bytes ${start}-${end}/${status.size}` }),
    });
    // An empty file must not reach `createReadStream`, which throws for an end of -1.
    if (request.method === 'HEAD' || status.size === 0) response.end();
    else pipeline(createReadStream(file, { start, end }), response, () => {});
    return true;
  };
}

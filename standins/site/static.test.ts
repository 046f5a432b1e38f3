/*
 * Starts a real site on a temporary folder and requests files from it over HTTP. The folder and
 * the site are set up once for both tests, which only read, and the site is closed before its
 * files are removed.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type RunningSite, startSite } from './server';
import { emptyState } from './state';
import { serveStatic } from './static';

let folder: string;
let site: RunningSite;
beforeAll(async () => {
  folder = mkdtempSync(path.join(tmpdir(), 'tessarine-static-'));
  mkdirSync(path.join(folder, 'releases/inner'), { recursive: true });
  // Lies one level above the release folder, as the target of the requests with `..` below.
  writeFileSync(path.join(folder, 'secret.txt'), 'secret');
  writeFileSync(path.join(folder, 'releases/latest.yml'), 'version: 2.0.0\n');
  // Each byte is its own offset, so the expected body of a range can be read from its numbers: 2-4
  // gives 234.
  writeFileSync(path.join(folder, 'releases/T-2.0.0.zip'), '0123456789');
  site = await startSite({ state: emptyState(), serve: serveStatic({ images: folder, releases: path.join(folder, 'releases') }) });
});
afterAll(async () => {
  await site.close();
  rmSync(folder, { recursive: true });
});

/** Sends a plain request, because Node's `fetch` would normalize the path first. */
const get = (at: string, headers: Record<string, string> = {}, method = 'GET') =>
  new Promise<{ status: number; type: string; cache: string; body: string }>((done, fail) => {
    const sent = request({ host: '127.0.0.1', port: site.port, path: at, headers, method }, async (answer) => {
      const body = Buffer.concat(await answer.toArray()).toString();
      const { 'content-type': type = '', 'cache-control': cache = '' } = answer.headers;
      done({ status: answer.statusCode ?? 0, type, cache, body });
    });
    sent.on('error', fail).end();
  });

test('only files of the release folder are served, and unchanged', async () => {
  expect(await get('/desktop/latest.yml?noCache=1')).toMatchObject({ status: 200, body: 'version: 2.0.0\n', cache: 'no-store' });
  // `/desktop/` stands for an index.html that was not created, `inner` is a directory, and
  // `/images/` is the image folder itself. The plain `..` is resolved while the URL is parsed,
  // which leaves `/secret.txt`, outside both prefixes. `%2f` stays encoded and fails the pattern
  // for names.
  for (const at of ['/desktop/', '/desktop/inner', '/desktop/none.zip', '/desktop/../secret.txt', '/desktop/..%2fsecret.txt', '/images/'])
    expect((await get(at)).status, at).toBe(404);
  expect((await get('/desktop/latest.yml', {}, 'PUT')).status).toBe(405);
});

test('byte ranges of a file are served one by one or together', async () => {
  const part = async (range: string) => get('/desktop/T-2.0.0.zip', { range: `bytes=${range}` });
  expect(await part('2-4')).toMatchObject({ status: 206, body: '234' });
  expect(await part('-2')).toMatchObject({ status: 206, body: '89' });
  // The end is cut to 9, so the start 20 lies behind it and the whole file is sent.
  expect(await part('20-30')).toMatchObject({ status: 200, body: '0123456789' });
  const { status, type, body } = await part('0-1, 7-');
  expect(status).toBe(206);
  const [, boundary] = /^multipart\/byteranges; boundary=(.+)$/.exec(type) ?? [];
  const head = (range: string) => `Content-Range: bytes ${range}/10`;
  // The closing boundary is followed by two more hyphens, which are the last piece.
  expect(body.split(`--${boundary}`).map((each) => each.trim())).toEqual([
    '',
    `${head('0-1')}\r\n\r\n01`,
    `${head('7-9')}\r\n\r\n789`,
    '--',
  ]);
});

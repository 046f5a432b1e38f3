import { mkdtempSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { readFile } from 'node:fs/promises';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { handleApp, resolveAppPath } from './renderer-protocol';

// A fake of Electron's `net.fetch` for whole files and byte ranges.
vi.mock('electron', () => ({
  protocol: {},
  net: {
    async fetch(url: string, { headers }: { headers: Headers }) {
      const bytes = await readFile(fileURLToPath(url));
      const [, from, to] = /^bytes=(\d+)-(\d+)$/.exec(headers.get('range') ?? '') ?? [];
      if (!from || !to) return new Response(bytes, { headers: { 'Content-Type': 'x/y', 'Content-Length': String(bytes.length) } });
      return new Response(bytes.subarray(Number(from), Number(to) + 1), {
        status: 206,
        headers: { 'Content-Range': `bytes ${from}-${to}/5` },
      });
    },
  },
}));

test('a path gives a file inside the folder, or null', () => {
  const root = path.resolve('/srv/page');
  const cases = [
    ['', 'index.html'],
    ['/', 'index.html'],
    ['/?x=1', 'index.html'],
    ['/a//b/./c.png?v=1#x', 'a/b/c.png'],
    ['/a%2Fb%20c.js', 'a/b c.js'],
    ['/%2e%2e/x', null],
    ['/%2E%2E%2fx', null],
    ['/a/../../x', null],
    ['/a/..', null],
    ['..', null],
    ['/a\0b', null],
    ['/a%00b', null],
    ['/a\\b', null],
    ['/a%5c..%5cb', null],
    ['/%zz', null],
  ] as const;
  for (const [asked, file] of cases) expect(resolveAppPath(asked, root), JSON.stringify(asked)).toBe(file && path.join(root, file));
});

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'tessarine-page-'));
  mkdirSync(path.join(folder, 'assets'));
  for (const [name, text] of Object.entries({ 'index.html': 'start', 'assets/A.PNG': 'image', 'ring.mp4': 'video', odd: 'other' }))
    writeFileSync(path.join(folder, name), text);
});
afterAll(() => rmSync(folder, { recursive: true }));

async function get(url: string, init: RequestInit = {}) {
  const answer = await handleApp(new Request(url, init), folder);
  return [answer.status, answer.headers.get('content-type'), await answer.text()];
}

test('the app’s host serves the folder and nothing else', async () => {
  const missing = [404, 'text/plain', 'Not found'];
  const cases: [string, RequestInit, unknown[]][] = [
    ['app://tessarine/', {}, [200, 'text/html; charset=utf-8', 'start']],
    ['app://TESSARINE/index.html', {}, [200, 'text/html; charset=utf-8', 'start']],
    ['app://tessarine/', { method: 'HEAD' }, [200, 'text/html; charset=utf-8', '']],
    ['app://tessarine/assets/A.PNG?v=2', {}, [200, 'image/png', 'image']],
    ['app://tessarine/odd', {}, [200, 'application/octet-stream', 'other']],
    ['app://tessarine/ring.mp4', { headers: { Range: 'bytes=1-2' } }, [206, 'video/mp4', 'id']],
    ['app://tessarine/none.js', {}, missing],
    ['app://tessarine/', { method: 'POST' }, missing],
    ['app://tessarine:80/', {}, missing],
    ['app://evil/', {}, missing],
  ];
  for (const [url, init, answer] of cases) expect(await get(url, init), url).toEqual(answer);
});

test('every file is sent with the page’s policy, which also binds workers', async () => {
  const { headers } = await handleApp(new Request('app://tessarine/odd'), folder);
  const policy = headers.get('content-security-policy')!.split('; ');
  expect(policy).toContain("default-src 'none'");
  expect(policy).toContain("connect-src 'self' wss://chat.tessarine.example https://chat.tessarine.example blob:");
});

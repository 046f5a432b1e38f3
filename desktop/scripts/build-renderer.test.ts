import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { checkExport, cspFor, telegramKeys, withCsp, writeTelegramKeys } from './build-renderer.js';

let dir: string;
beforeEach(() => {
  dir = mkdtempSync(path.join(tmpdir(), 'tessarine-build-'));
});
afterEach(() => rmSync(dir, { recursive: true }));

test('the policy allows the site’s host, and forbids `eval`', () => {
  const policy = cspFor('chat.example:8443');
  expect(policy.split('chat.example:8443')).toHaveLength(3);
  expect(policy.split('; ').find((line: string) => line.startsWith('script-src'))).toBe("script-src 'self' 'wasm-unsafe-eval'");
  for (const host of ['https://chat.example', 'chat.example/x', "chat.example; script-src 'unsafe-eval'", ''])
    expect(() => cspFor(host), host).toThrow(`cspFor takes a host, not ${JSON.stringify(host)}`);
});

test('the policy comes first in the head', () => {
  const meta = '<meta http-equiv="Content-Security-Policy" content="a &quot;b&quot; &amp;c">';
  expect(withCsp('<!doctype html><html><HEAD lang="en"><title>x</title></HEAD></html>', 'a "b" &c')).toBe(
    `<!doctype html><html><HEAD lang="en">${meta}<title>x</title></HEAD></html>`,
  );
  expect(() => withCsp('<html><header></header></html>', 'a')).toThrow('The export has no <head>.');
});

test('Telegram’s keys are complete or null', () => {
  const hash = '0123456789abcdef'.repeat(2);
  const keys = { TELEGRAM_API_ID: ' 12345 ', TELEGRAM_API_HASH: ` ${hash.toUpperCase()} ` };
  expect(telegramKeys(keys)).toEqual({ apiId: 12345, apiHash: hash });
  const bad = [
    { TELEGRAM_API_ID: undefined },
    { TELEGRAM_API_HASH: undefined },
    ...['0', '-1', '1.5', '012', 'abc'].map((id) => ({ TELEGRAM_API_ID: id })),
    ...['', hash.slice(1), hash.replace('f', 'g')].map((wrong) => ({ TELEGRAM_API_HASH: wrong })),
  ];
  for (const part of bad) expect(telegramKeys({ ...keys, ...part }), JSON.stringify(part)).toBeNull();

  const file = path.join(dir, 'generated', 'telegram-keys.json');
  expect(writeTelegramKeys({}, path.dirname(file))).toBe(false);
  expect(readFileSync(file, 'utf8')).toBe('null\n');
  expect(writeTelegramKeys(keys, path.dirname(file))).toBe(true);
  expect(readFileSync(file, 'utf8')).toBe(`{"apiId":12345,"apiHash":"${hash}"}\n`);
  if (process.platform !== 'win32') expect(statSync(file).mode & 0o777).toBe(0o600);
});

test('an incomplete export says what is missing', () => {
  const add = (name: string) => writeFileSync(path.join(dir, name), '12345');
  expect(() => checkExport(path.join(dir, 'none'))).toThrow('no index.html');
  expect(() => checkExport(dir)).toThrow('no index.html');
  add('index.html');
  expect(() => checkExport(dir)).toThrow('no bundle under assets');
  mkdirSync(path.join(dir, 'assets'));
  add('assets/style.css');
  expect(() => checkExport(dir)).toThrow('no bundle under assets');
  add('assets/index.js');
  expect(() => checkExport(dir)).toThrow('no livekit-client.e2ee.worker.mjs');
  add('livekit-client.e2ee.worker.mjs');
  expect(checkExport(dir)).toEqual({ bundles: ['index.js'], bytes: 5 });
});

import { execFileSync, spawnSync } from 'node:child_process';
import { createHash, generateKeyPairSync } from 'node:crypto';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { readList } from '../src/updates/update-lib';
import { publish } from './publish.js';
import { publicKeyOf } from './update-key.js';

let root: string;
let key: string;
let publicKey: string;
const put = (file: string, text: string) => {
  mkdirSync(path.dirname(path.join(root, file)), { recursive: true });
  writeFileSync(path.join(root, file), text);
};
const inDist = (...names: string[]) => names.forEach((name) => put(`desktop/dist/${name}`, name));
const feed = (name: string, version: string) => put(`desktop/dist/${name}`, `version: ${version}\nfiles: []\n`);
const target = () => path.join(root, 'desktop-releases');
const warnings: string[] = [];
const run = () => publish({ root, key, warn: (text: string) => warnings.push(text) });

beforeEach(() => {
  root = mkdtempSync(path.join(tmpdir(), 'tessarine-publish-'));
  warnings.length = 0;
  const { privateKey } = generateKeyPairSync('ed25519');
  key = path.join(root, 'key.pem');
  writeFileSync(key, privateKey.export({ format: 'pem', type: 'pkcs8' }));
  publicKey = publicKeyOf(privateKey);
  put('package.json', '{ "version": "2.1.1" }');
  put('desktop/src/config.ts', `export const UPDATE_PUBLIC_KEY = '${publicKey}';`);
});
afterEach(() => rmSync(root, { recursive: true }));

test('this version’s files are published with a list that installed apps accept', async () => {
  const mac = ['T-2.1.1-mac-arm64.dmg', 'T-2.1.1-mac-arm64.zip', 'T-2.1.1-mac-x64.dmg', 'T-2.1.1-mac-x64.zip'];
  inDist(
    ...mac,
    'T-2.1.1-mac-x64.zip.blockmap',
    'T-2.1.10-mac-x64.zip',
    'T-2.1.0-mac-x64.zip',
    'T-12.1.1-mac-x64.zip',
    'builder-debug.yml',
  );
  feed('latest-mac.yml', '2.1.1');
  feed('latest.yml', '2.1.0');
  put('desktop-releases/latest.yml', 'version: 2.1.0\nfiles: []\n');
  expect(await run()).toBe(`Published 11 files of 2.1.1 to ${target()}`);
  const page = ['download.css', 'download.js', 'index.html'];
  expect(readdirSync(target()).toSorted()).toEqual(
    [...mac, 'T-2.1.1-mac-x64.zip.blockmap', ...page, 'latest-mac.yml', 'latest.yml', 'update.json', 'update.json.sig'].toSorted(),
  );

  const bytes = readFileSync(path.join(target(), 'update.json'));
  const list = readList(bytes, readFileSync(path.join(target(), 'update.json.sig'), 'utf8'), publicKey);
  expect(Object.keys(list.files)).toEqual(mac);
  const sha512 = createHash('sha512').update('T-2.1.1-mac-x64.zip').digest('base64');
  expect(list.files['T-2.1.1-mac-x64.zip']).toEqual({ sha512, size: 19 });
  expect(String(bytes)).toBe(JSON.stringify({ version: '2.1.1', files: list.files }, null, 2));

  const html = readFileSync(path.join(target(), 'index.html'), 'utf8');
  expect(html.match(/data-system="[^"]+"/g)).toEqual(['data-system="mac-arm64"', 'data-system="mac-x64"']);
  // The signed list no longer matches the feed for Windows.
  expect(warnings).toEqual([expect.stringContaining('nothing for Windows, which is at 2.1.0')]);
});

test('publishing for one system alone gives a warning if the other was published before', async () => {
  inDist('T-2.1.1-mac-x64.zip');
  feed('latest-mac.yml', '2.1.1');
  await run();
  expect(warnings).toEqual([]);
  rmSync(path.join(root, 'desktop/dist'), { recursive: true });
  inDist('T-Setup-2.1.1.exe');
  feed('latest.yml', '2.1.1');
  await run();
  expect(warnings).toEqual([expect.stringContaining('nothing for macOS, which is at 2.1.1')]);
});

test('a release that installed apps would refuse is not published', async () => {
  await expect(run()).rejects.toThrow('Nothing was built');
  inDist('T-2.1.0-mac-x64.zip', 'T-2.1.10-mac-x64.zip');
  feed('latest-mac.yml', '2.1.0');
  await expect(run()).rejects.toThrow('dist/ has no build of 2.1.1.');
  inDist('T-2.1.1-mac-x64.zip');
  await expect(run()).rejects.toThrow('dist/ has no build of 2.1.1.');
  feed('latest-mac.yml', '2.1.1');
  inDist('T two-2.1.1-mac-x64.zip');
  await expect(run()).rejects.toThrow('the update list is malformed');
  rmSync(path.join(root, 'desktop/dist/T two-2.1.1-mac-x64.zip'));
  put('desktop/src/config.ts', "export const UPDATE_PUBLIC_KEY = 'another';");
  await expect(run()).rejects.toThrow('is not the one in desktop/src/config.ts');
  rmSync(key);
  await expect(run()).rejects.toThrow(`No release key at ${key}: installed apps would refuse this update.`);
  expect(readdirSync(target())).toEqual([]);
});

test('the release key is created once and never printed', () => {
  const file = path.join(root, 'new.pem');
  const tool = () =>
    execFileSync(process.execPath, ['desktop/scripts/update-key.js'], {
      env: { ...process.env, TESSARINE_UPDATE_KEY: file },
      encoding: 'utf8',
    });
  const [created, line] = tool().trimEnd().split('\n');
  expect(created).toBe(`Created ${file}. Keep a copy somewhere safe.`);
  const half = /^UPDATE_PUBLIC_KEY: '([A-Za-z0-9+/]{59}=)'$/.exec(line!)![1]!;
  expect(Buffer.from(half, 'base64')).toHaveLength(44);
  if (process.platform !== 'win32') expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(tool().trimEnd()).toBe(line);

  // An empty variable counts as not set. If ~/.ssh is missing, no key is created elsewhere.
  const home = { ...process.env, HOME: root, USERPROFILE: root, TESSARINE_UPDATE_KEY: '' };
  const { status, stderr } = spawnSync(process.execPath, ['desktop/scripts/update-key.js'], { env: home, encoding: 'utf8' });
  expect(status).toBe(1);
  expect(stderr).toContain(path.join(root, '.ssh', 'tessarine-update.pem'));
  expect(existsSync(path.join(root, '.ssh'))).toBe(false);
});

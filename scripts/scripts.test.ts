import { spawnSync } from 'node:child_process';
import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { earlierStart } from './one-start.js';

const clone = mkdtempSync(path.join(os.tmpdir(), 'a fresh клон '));
for (const name of ['scripts', 'package.json']) cpSync(name, path.join(clone, name), { recursive: true });
afterAll(() => rmSync(clone, { recursive: true }));

test.for(['start', 'test', 'look', 'bench'])('"%s" gets as far as installing in a clone without packages', (name) => {
  // Without a path there is no npm, so nothing is fetched.
  const { status, stdout, stderr } = spawnSync(process.execPath, [path.join(clone, 'scripts', `${name}.js`)], {
    env: { PATH: '' },
    encoding: 'utf8',
  });
  expect({ status, stdout, stderr }).toEqual({
    status: 1,
    stdout: expect.stringContaining('Installing the packages'),
    stderr: expect.stringContaining('npm could not install'),
  });
});

test('of two starts in one folder only one is the first, and a later one learns where its site is', async () => {
  let port = 0;
  const start = (folder: string) => earlierStart(path.join(clone, folder), () => port);
  expect(await Promise.all([start('one'), start('one'), start('another')])).toEqual([null, 0, null]);
  port = 4321;
  expect(await start('one')).toBe(4321);
});

import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

const profile = vi.hoisted(() => ({ path: '' }));
vi.mock('electron', () => ({ app: { getPath: () => profile.path } }));

let root: string;
beforeEach(() => {
  root = mkdtempSync(path.join(tmpdir(), 'tessarine-settings-'));
  profile.path = path.join(root, 'new', 'profile');
});
afterEach(() => rmSync(root, { recursive: true }));

/** The module as a new run of the app finds it. */
async function nextRun() {
  vi.resetModules();
  return import('./settings');
}

const DEFAULTS = { bounds: null, maximized: false, welcomed: false };

test('the settings come back in the next run, with what a newer version put there', async () => {
  (await nextRun()).save({ welcomed: true });
  const file = path.join(profile.path, 'settings.json');
  writeFileSync(file, readFileSync(file, 'utf8').replace('{', '{ "later": 1,'));
  (await nextRun()).save({ maximized: true });
  expect((await nextRun()).load()).toEqual({ ...DEFAULTS, maximized: true, welcomed: true, later: 1 });
});

test('a file that says nothing is a first run', async () => {
  mkdirSync(profile.path, { recursive: true });
  for (const text of ['null', '5', '{"welcomed": tr']) {
    writeFileSync(path.join(profile.path, 'settings.json'), text);
    expect((await nextRun()).load(), text).toEqual(DEFAULTS);
  }
});

test('a change that cannot be written still holds for the run', async () => {
  const errors = vi.spyOn(console, 'error').mockImplementation(() => {});
  writeFileSync(path.join(root, 'new'), 'a file where the folder should be');
  const { load, save } = await nextRun();
  save({ maximized: true });
  expect([load().maximized, errors.mock.calls[0]?.[0]]).toEqual([true, 'Could not save settings:']);
  errors.mockRestore();
});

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

/** Loads the module again, as a new start of the app does. */
async function nextRun() {
  vi.resetModules();
  return import('./settings');
}

const DEFAULTS = { bounds: null, maximized: false, welcomed: false };

test('the next start has the same settings, including those of a newer version', async () => {
  (await nextRun()).save({ welcomed: true });
  const file = path.join(profile.path, 'settings.json');
  writeFileSync(file, readFileSync(file, 'utf8').replace('{', '{ "later": 1,'));
  (await nextRun()).save({ maximized: true });
  expect((await nextRun()).load()).toEqual({ ...DEFAULTS, maximized: true, welcomed: true, later: 1 });
});

test('an unreadable file gives the default settings', async () => {
  mkdirSync(profile.path, { recursive: true });
  for (const text of ['null', '5', '{"welcomed": tr']) {
    writeFileSync(path.join(profile.path, 'settings.json'), text);
    expect((await nextRun()).load(), text).toEqual(DEFAULTS);
  }
});

test('a change that can’t be saved applies until the app quits', async () => {
  const errors = vi.spyOn(console, 'error').mockImplementation(() => {});
  writeFileSync(path.join(root, 'new'), 'a file where the folder should be');
  const { load, save } = await nextRun();
  save({ maximized: true });
  expect([load().maximized, errors.mock.calls[0]?.[0]]).toEqual([true, 'Could not save settings:']);
  errors.mockRestore();
});

import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { safeStorage, systemPreferences } from 'electron';
import { expect, test, vi } from 'vitest';
import { available, migrate, prompt } from './biometric';

vi.mock('electron', () => ({
  systemPreferences: { canPromptTouchID: vi.fn(() => true), promptTouchID: vi.fn(() => Promise.resolve()) },
  safeStorage: { isEncryptionAvailable: vi.fn(() => true) },
}));

test('Touch ID is available only on macOS, if it is set up and there is a key store', () => {
  const platform = Object.getOwnPropertyDescriptor(process, 'platform')!;
  const on = (value: string) => {
    Object.defineProperty(process, 'platform', { ...platform, value });
    return available();
  };
  try {
    expect([on('darwin'), on('win32')]).toEqual([true, false]);
    vi.mocked(safeStorage.isEncryptionAvailable).mockReturnValueOnce(false);
    expect(on('darwin')).toBe(false);
    vi.mocked(systemPreferences.canPromptTouchID).mockReturnValueOnce(false);
    expect(on('darwin')).toBe(false);
  } finally {
    Object.defineProperty(process, 'platform', platform);
  }
});

test('the Touch ID prompt gives true or false, and never throws', async () => {
  const ask = vi.mocked(systemPreferences.promptTouchID);
  expect(await prompt('r'.repeat(200))).toBe(true);
  expect(ask.mock.lastCall).toEqual(['r'.repeat(120)]);
  ask.mockRejectedValueOnce(new Error('cancelled'));
  expect(await prompt('Unlock')).toBe(false);
});

test('removes the key files of an older version and nothing else', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'older-'));
  const after = async (files: Record<string, string>) => {
    for (const [name, text] of Object.entries(files)) await writeFile(join(folder, name), text);
    migrate(folder);
    migrate(folder);
    return (await readdir(folder)).sort();
  };
  const kept = 'telegram-secrets.json';
  expect(await after({ 'biometric.json': '{"v":2}', 'device.json': '{"v":1}', [kept]: '{"v":2}' })).toEqual([kept]);
  expect(await after({ 'biometric.json': '{"v"', 'device.json': 'null' })).toEqual([kept]);
  expect(await after({ 'biometric.json': '{"v":3}', 'device.json': '{"v":"3"}' })).toEqual(['biometric.json', kept]);
  await rm(folder, { recursive: true });
});

import { expect, test, vi } from 'vitest';
import { make } from '../../../../standins/telegram/records';
import { DEFAULT_AUTO, type TdClient } from '../../tg-core';
import { DEFAULT_STORAGE, saveMediaSettings } from '../files/media-settings';
import { downloadActions } from './downloads';
import { StorageSettings } from './storage-settings';

/** The content of the encrypted store; null makes reading fail. */
let stored: Map<string, string> | null = new Map();
vi.mock('../../desktop/sealed-store', () => ({
  AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY: 0,
  getItemAsync: async (key: string) => {
    if (!stored) throw new Error('The store refused to read.');
    return stored.get(key) ?? null;
  },
  setItemAsync: async (key: string, text: string) => void stored?.set(key, text),
}));

function account(key: string) {
  const applied: object[] = [];
  const invoke = async (request: { '@type': string }) => {
    if (request['@type'] !== 'optimizeStorage') return make('storageStatisticsFast', { files_size: 5 });
    applied.push(request);
    return make('storageStatistics');
  };
  return { applied, of: { key, client: { invoke } as unknown as TdClient } };
}

test('after several quick changes, the last one is stored and applied', async () => {
  const { applied, of } = account('quick');
  const storage = new StorageSettings(of);
  await storage.load();
  expect(storage.settings.get()?.storage).toEqual(DEFAULT_STORAGE);
  const change = (days: number) => storage.change((old) => ({ ...old, storage: { ...old.storage, keepDays: days } }));
  await Promise.all([change(3), change(30), change(0)]);
  expect(applied.map((request) => (request as { ttl: number }).ttl / 86_400)).toEqual([3, 30, 3650]);
  expect(JSON.parse(stored!.get('tessarine.tg.media.quick')!)).toMatchObject({ storage: { keepDays: 0 } });
  expect(storage.settings.get()?.storage.keepDays).toBe(0);
});

test('settings that cannot be read are neither replaced nor applied', async () => {
  const { applied, of } = account('locked');
  stored = null;
  const storage = new StorageSettings(of);
  await expect(storage.load()).rejects.toThrow('refused');
  await expect(storage.change((old) => old)).rejects.toThrow('refused');
  expect([applied, storage.settings.get()]).toEqual([[], null]);
  stored = new Map();
  await saveMediaSettings('locked', { storage: { keepDays: 0, maxBytes: 1 }, auto: DEFAULT_AUTO, lastApplied: 0 });
  await storage.load();
  expect(storage.settings.get()?.storage.keepDays).toBe(0);
});

test('a download offers the actions that fit its state', () => {
  const local = make('localFile', { path: '/a', is_downloading_completed: true });
  const done = make('file', { id: 1, local });
  const entry = (can_be_saved: boolean, is_paused = false) =>
    make('fileDownload', { message: make('message', { can_be_saved }), is_paused });
  const cases = [
    [entry(true), done, ['open', 'remove']],
    [entry(false), done, ['remove']],
    [entry(true), make('file', { id: 1 }), ['pause', 'remove']],
    [entry(true, true), null, ['resume', 'remove']],
  ] as const;
  for (const [download, file, actions] of cases) expect(downloadActions(download, file)).toEqual(actions);
});

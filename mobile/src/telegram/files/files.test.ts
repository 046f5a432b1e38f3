import { expect, test, vi } from 'vitest';
import { make, type Part } from '../../../../standins/telegram/records';
import { CoreStore, DEFAULT_AUTO, type FileKind, fileState, type td, type TgAccount } from '../../tg-core';
import { FileAccess } from './file-access';
import { DEFAULT_STORAGE, loadMediaSettings, type MediaSettings, readMediaSettings, saveMediaSettings } from './media-settings';

const MIB = 1024 * 1024;
const fileOf = (id: number, size: number, local: Part<'localFile'> = {}, remote: Part<'remoteFile'> = {}) =>
  make('file', { id, size, local: make('localFile', local), remote: make('remoteFile', remote) });
/** A sent file. Its original may have been deleted since. */
const sentFile = (id: number, size: number) =>
  fileOf(id, size, { is_downloading_completed: true, path: `/${id}` }, { is_uploading_completed: true });

test('automatic downloads follow the settings and the network, and a cancelled one does not restart', async () => {
  const asked: string[] = [];
  const core = new CoreStore();
  const invoke = async (request: td.downloadFile | td.cancelDownloadFile) =>
    void asked.push('priority' in request ? `${request.file_id} at ${request.priority}` : `no ${request.file_id}`);
  let settings: MediaSettings = { storage: DEFAULT_STORAGE, auto: DEFAULT_AUTO, lastApplied: 0 };
  const access = new FileAccess({ key: 'a', core, client: { invoke } } as unknown as TgAccount, async () => settings);
  const offer = async (kind: FileKind, file: td.file, wanted = true) => {
    await access.offer(file, kind, () => wanted);
    return asked.splice(0).join();
  };
  // For a sent file TDLib must check whether it still exists. It is downloaded only if the settings allow that.
  const cases: [FileKind, td.file, string][] = [
    ['file', sentFile(20, 1), '20 at 4'],
    ['file', sentFile(21, 10 * MIB + 1), '21 at 4,no 21'],
    ['photo', fileOf(1, 99 * MIB), '1 at 16'],
    ['video', fileOf(2, 10 * MIB), '2 at 4'],
    ['video', fileOf(3, 10 * MIB + 1), ''],
    ['file', fileOf(4, 10 * MIB + 1), ''],
    ['round', fileOf(5, 99 * MIB), '5 at 4'],
    ['file', fileOf(6, 1, { is_downloading_active: true }), ''],
    ['file', fileOf(7, 1, { is_downloading_completed: true, path: '/f' }), ''],
  ];
  for (const [kind, file, request] of cases) expect(await offer(kind, file)).toBe(request);
  expect(await offer('photo', fileOf(8, 1), false)).toBe('');

  for (const file of [sentFile(20, 1), sentFile(21, 10 * MIB + 1), fileOf(7, 1, { is_downloading_completed: true, path: '/f' })])
    core.apply(make('updateFile', { file }));
  await access.refetchDeleted();
  expect(asked.splice(0)).toEqual(['20 at 4', '21 at 4', 'no 21']);
  // A large file that the user has opened is downloaded again.
  access.start(21);
  await access.refetchDeleted();
  expect(asked.splice(0)).toEqual(['21 at 32', '20 at 4', '21 at 4']);

  access.cancel(1);
  expect(asked.splice(0)).toEqual(['no 1']);
  expect(await offer('photo', fileOf(1, 1))).toBe('');
  access.start(1);
  expect(asked.splice(0)).toEqual(['1 at 32']);
  expect(await offer('photo', fileOf(1, 1))).toBe('1 at 16');

  settings = { ...settings, auto: { ...DEFAULT_AUTO, photos: false, videosMax: 0 } };
  expect([await offer('photo', fileOf(9, 1)), await offer('gif', fileOf(9, 1)), await offer('sticker', fileOf(9, 1))]).toEqual([
    '',
    '',
    '9 at 4',
  ]);
  core.apply(make('updateConnectionState', { state: make('connectionStateWaitingForNetwork') }));
  expect(await offer('voice', fileOf(9, 1))).toBe('');
});

test('a file counts as downloaded only when it has a path', () => {
  const here = (local: Part<'localFile'>) => fileState(fileOf(1, 0, local));
  expect(here({ is_downloading_completed: true })).toMatchObject({ complete: false, path: null });
  expect(here({ is_downloading_completed: true, path: '/f' })).toMatchObject({ complete: true, path: '/f' });
  expect(here({ path: '/part', downloaded_size: 5 })).toMatchObject({ complete: false, path: null, downloaded: 5 });
});

test('media settings that can not be read now are neither cached nor treated as empty', async () => {
  const stored = new Map([['tessarine.tg.media.a_b', '{"auto":{"photos":false,"videosMax":"x"}}']]);
  let refused = true;
  const store = {
    get: async (_scope: string, key: string) => ({ value: stored.get(key) ?? null, refused }),
    set: async (_scope: string, key: string, value: string) => void stored.set(key, value),
  };
  vi.stubGlobal('tessarine', { store });
  const defaults = { storage: DEFAULT_STORAGE, auto: DEFAULT_AUTO, lastApplied: 0 };
  await expect(readMediaSettings('a/b')).rejects.toThrow();
  expect(await loadMediaSettings('a/b')).toEqual(defaults);
  refused = false;
  const read = { ...defaults, auto: { ...DEFAULT_AUTO, photos: false } };
  expect(await readMediaSettings('a/b')).toEqual(read);

  const saving = saveMediaSettings('a/b', { ...read, lastApplied: 7 });
  expect((await readMediaSettings('a/b')).lastApplied).toBe(7);
  await saving;
  expect(JSON.parse(stored.get('tessarine.tg.media.a_b')!)).toEqual({ ...read, lastApplied: 7 });

  // After a failed save the old settings apply. Otherwise the next change would include the failed one.
  store.set = () => Promise.reject(new Error('full'));
  await expect(saveMediaSettings('a/b', { ...read, lastApplied: 8 })).rejects.toThrow();
  expect((await readMediaSettings('a/b')).lastApplied).toBe(7);
});

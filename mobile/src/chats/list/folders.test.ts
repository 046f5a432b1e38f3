import { expect, test } from 'vitest';
import { ApiFailure } from '../../core/api-failure';
import type { SiteApi } from '../site-api';
import { type Folder, FolderStore, mergeFolderEdit } from './folders';

test('deleting a folder succeeds if another device has already deleted it, and fails on any other error', async () => {
  let onSite: Folder[] = [{ id: 1, name: 'Home', conversation_ids: [] }];
  let failure = new ApiFailure(503, 'unavailable');
  const api = { get: async () => ({ folders: onSite }), post: () => Promise.reject(failure) };
  const store = new FolderStore(api as unknown as SiteApi);
  await store.load();
  await expect(store.remove(1)).rejects.toBe(failure);
  expect(store.folders.get()).toHaveLength(1);
  onSite = [];
  failure = new ApiFailure(404, 'not_found');
  await store.remove(1);
  expect(store.folders.get()).toEqual([]);
});

test('an edit keeps what another device has changed in the folder meanwhile', () => {
  const folder = (name: string, ids: string) => ({ name, conversation_ids: [...ids] });
  const before = folder('Work', 'ab');
  const cases = [
    { edited: folder('Work', 'abc'), current: folder('Job', 'bd'), merged: folder('Job', 'bdc') },
    { edited: folder('Office', 'a'), current: folder('Job', 'abd'), merged: folder('Office', 'ad') },
    { edited: folder('Work', 'abc'), current: folder('Work', 'abc'), merged: folder('Work', 'abc') },
  ];
  for (const { edited, current, merged } of cases) expect(mergeFolderEdit(before, current, edited)).toEqual(merged);
  expect(mergeFolderEdit(null, null, before)).toEqual(before);
});

import { expect, test } from 'vitest';
import { ApiFailure } from '../../core/api-failure';
import type { SiteApi } from '../site-api';
import { type Folder, FolderStore } from './folders';

test('a folder that another device has deleted first is gone here too; a failure is none', async () => {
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

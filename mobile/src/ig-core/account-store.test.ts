import { expect, test } from 'vitest';
import { IgAccountStore } from './account-store';
import type { IgMedia } from './records';

test('refreshing the newest posts does not reset the cursor once all posts are loaded', () => {
  const store = new IgAccountStore();
  const page = (times: number[], cursor: string | null) => ({ items: times.map((at) => ({ id: `${at}`, at }) as IgMedia), cursor });
  store.applyMedia(page([4, 3], 'further back'), 'latest');
  store.applyMedia(page([2, 1], null), 'older');
  store.applyMedia(page([5, 4], 'further back'), 'latest');
  expect(store.media.get().map(({ at }) => at)).toEqual([5, 4, 3, 2, 1]);
  expect(store.mediaCursor).toBe(null);
});

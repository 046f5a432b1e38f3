import { expect, it, vi } from 'vitest';
import { Viewer } from './viewer';

it('ignores a file that is decrypted too late, and discards all files when closed', async () => {
  const items = ['a', 'b'].map((name) => ({ messageId: name, name, type: 'image/png', size: 1, key: '', thumb: null }));
  const loads: ((uri: string) => void)[] = [];
  const discard = vi.fn();
  const viewer = new Viewer(items, 0, { open: () => new Promise((done) => loads.push(done)), discard });
  const arrives = async (load: number, uri: string) => loads[load]!(uri);
  const close = viewer.open();

  viewer.show(1);
  await arrives(0, 'a, after turning away');
  expect(viewer.state.get().uris.size).toBe(0);
  viewer.show(0);
  await arrives(2, 'a');
  expect([...viewer.state.get().uris]).toEqual([['a', 'a']]);

  close();
  await arrives(1, 'b, after closing');
  expect(discard.mock.calls.flat()).toEqual(['a, after turning away', 'a', 'b, after closing']);
});

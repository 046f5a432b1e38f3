import { afterEach, expect, test, vi } from 'vitest';
import { make } from '../../../standins/telegram/records';
import { createStore } from '../core/store';
import { TdClient, TgAccount } from '../tg-core';
import { showServiceNotices } from './service-notices';

afterEach(() => void vi.unstubAllGlobals());

test("Telegram's own notifications wait until the app is unlocked", async () => {
  const dialog = vi.fn(async () => 1);
  vi.stubGlobal('tessarine', { locale: 'en', ui: { dialog } });
  const client = new TdClient(1, () => {});
  const account = new TgAccount('a', client, () => Promise.reject(new Error('not opened here')));
  const session = createStore({ phase: 'locked' });
  const remove = vi.fn(async () => {});
  showServiceNotices(account, { remove }, session);
  const content = make('messageText', { text: make('formattedText', { text: 'Somebody else may use this session.' }) });
  client.receive({ ...make('updateServiceNotification', { type: 'AUTH_KEY_DROP_X', content }) });
  expect(dialog).not.toHaveBeenCalled();
  session.set({ phase: 'ready' });
  expect(dialog).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ message: 'Somebody else may use this session.' }));
  await vi.waitFor(() => expect(remove).toHaveBeenCalledWith('a'));
});

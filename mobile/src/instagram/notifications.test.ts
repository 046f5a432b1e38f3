import { expect, test, vi } from 'vitest';
import { createObservable } from '../core/store';
import type { IgDirectThread, IgSession } from '../ig-core';
import { attachInstagramNotifications, emitNewThreads } from './notifications';

test('a notification of a locked app contains neither the sender nor the text', async () => {
  const log: string[] = [];
  vi.stubGlobal('tessarine', {
    notifications: {
      show: ({ id, title, body }: Record<string, unknown>) => log.push(`${id}: ${title} / ${body}`),
    },
  });
  const opened = { account: { key: 'shop', username: 'lina.k' } } as IgSession;
  const state = createObservable({ phase: 'ready' });
  const stop = attachInstagramNotifications({ get: () => opened }, state);
  const write = (id: string) => emitNewThreads(opened, [{ id, title: 'Mira', preview: 'In blue?', previewKind: 'text' } as IgDirectThread]);
  write('1');
  await expect.poll(() => log).toEqual(['ig-shop-1: Mira · Instagram (@lina.k) / In blue?']);
  state.set({ phase: 'locked' });
  write('2');
  await expect.poll(() => log.slice(1)).toEqual(['ig-shop-2: Instagram / New message']);
  state.set({ phase: 'ready' });
  write('3');
  await expect.poll(() => log.slice(2)).toEqual(['ig-shop-3: Mira · Instagram (@lina.k) / In blue?']);
  stop();
});

import { expect, test } from 'vitest';
import { make } from '../../../../standins/telegram/records';
import type { td } from '../../tg-core';
import { CustomEmojiCache } from './custom-emoji-cache';

const sticker = (custom_emoji_id: string) =>
  make('sticker', { id: '1', full_type: make('stickerFullTypeCustomEmoji', { custom_emoji_id }) });

test('custom emoji are requested in batches, and again after an error, unless Telegram does not know them', async () => {
  const asked: string[][] = [];
  let offline = false;
  const invoke = async ({ custom_emoji_ids: ids = [] }: td.getCustomEmojiStickers) => {
    asked.push(ids.map(String));
    if (offline) throw new Error('offline');
    return make('stickers', { stickers: ids.filter((id) => id !== 'unknown').map((id) => sticker(String(id))) });
  };
  const cache = new CustomEmojiCache({ client: { invoke: invoke as never } });
  const get = async (...ids: string[]) => [...(await cache.get(ids)).keys()];
  const requests = () => asked.splice(0).map(({ length }) => length);

  const ids = Array.from({ length: 450 }, (_, at) => `${at}`);
  expect(await Promise.all(ids.map((id) => get(id)))).toEqual(ids.map((id) => [id]));
  expect(requests()).toEqual([200, 200, 50]);

  expect(await get('unknown', '7')).toEqual(['7']);
  expect(await get('unknown', '7')).toEqual(['7']);
  expect(requests()).toEqual([1]);

  offline = true;
  expect(await get('new')).toEqual([]);
  offline = false;
  expect(await get('new')).toEqual(['new']);
  expect(requests()).toEqual([1, 1]);
});

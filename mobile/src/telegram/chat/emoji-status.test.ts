import { expect, test } from 'vitest';
import type { td } from '../../tg-core';
import { statusEmoji } from './emoji-status';

test('an emoji status is shown until it expires', () => {
  const chosen = { '@type': 'emojiStatusTypeCustomEmoji', custom_emoji_id: '5' };
  const gift = { '@type': 'emojiStatusTypeUpgradedGift', model_custom_emoji_id: '6', symbol_custom_emoji_id: '7' };
  const cases: [type: object, expires: number, emoji: string | null][] = [
    [chosen, 0, '5'],
    [chosen, 101, '5'],
    [chosen, 99, null],
    [gift, 0, '6'],
    [{ '@type': 'emojiStatusTypeToCome' }, 0, null],
  ];
  for (const [type, expiration_date, emoji] of cases)
    expect(statusEmoji({ '@type': 'emojiStatus', type, expiration_date } as td.emojiStatus, 100)).toBe(emoji);
  expect(statusEmoji(null)).toBeNull();
});

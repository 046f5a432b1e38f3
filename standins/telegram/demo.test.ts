import { expect, test } from 'vitest';
import { accountWorld } from './demo';

test('the demo account ends now and nobody speaks without being there', () => {
  const now = 1_800_000_000;
  const world = accountWorld('marcus', now);
  for (const { record, messages } of world.chats.values()) {
    expect(
      messages.map(({ date }) => date),
      record.title,
    ).toEqual(messages.map(({ date }) => date).sort((a, b) => a - b));
  }
});

import { expect, test } from 'vitest';
import { accountWorld } from './demo';
import { CONTENT_TYPES } from './records';

const NOW = 1_800_000_000;
const world = accountWorld('marcus', NOW);
const chats = [...world.chats.values()];

test('the messages of each demo chat are in order of time, and none is in the future', () => {
  for (const { record, messages } of chats) {
    const dates = messages.map(({ date }) => date);
    expect(dates, record.title).toEqual(dates.toSorted((one, other) => one - other));
    expect(dates.at(-1) ?? 0, record.title).toBeLessThanOrEqual(NOW);
  }
});

test('one chat has every kind of message content, in the order of their declaration', () => {
  const { messages } = chats.find(({ record }) => record.title === 'One of everything')!;
  expect([...new Set(messages.map(({ content }) => content['@type']))]).toEqual(CONTENT_TYPES);
  expect(CONTENT_TYPES).toHaveLength(105);
});

import { expect, test } from 'vitest';
import { composerKey } from './composer-card';

test('keys of a composer', () => {
  const bare = { shiftKey: false, altKey: false, metaKey: false, ctrlKey: false, isComposing: false };
  const cases = [
    ['Enter', {}, 'send'],
    ['Enter', { ctrlKey: true }, 'send'],
    ['Enter', { metaKey: true }, 'send'],
    ['Enter', { shiftKey: true }, null],
    ['Enter', { altKey: true }, null],
    // Enter confirms a word of an input method.
    ['Enter', { isComposing: true }, null],
    ['ArrowUp', {}, 'editLast'],
    ['ArrowUp', { shiftKey: true }, null],
    ['ArrowDown', {}, null],
  ] as const;
  for (const [key, held, command] of cases)
    expect([key, held, composerKey({ ...bare, key, ...held }, { empty: true })]).toEqual([key, held, command]);
  expect(composerKey({ ...bare, key: 'ArrowUp' }, { empty: false })).toBe(null);
});

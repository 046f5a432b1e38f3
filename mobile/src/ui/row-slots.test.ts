import { expect, test } from 'vitest';
import { slotsFor } from './row-slots';

test('rows that come take the places of those that go, and never that of the one in hand', () => {
  const first = slotsFor(['a', 'b', 'c'], new Map(), null);
  expect([...first]).toEqual([
    ['a', 0],
    ['b', 1],
    ['c', 2],
  ]);
  expect([...slotsFor(['x', 'c', 'y'], first, null)]).toEqual([
    ['x', 0],
    ['c', 2],
    ['y', 1],
  ]);
  expect([...slotsFor(['x', 'c', 'y'], first, 'a')]).toEqual([
    ['x', 1],
    ['c', 2],
    ['y', 3],
  ]);
});

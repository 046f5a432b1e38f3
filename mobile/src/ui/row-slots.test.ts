import { expect, test } from 'vitest';
import { slotsFor } from './row-slots';

test('new rows reuse the elements of removed rows, but never the element of the row in use', () => {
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

import { useLayoutEffect, useState } from 'react';

type Slots = ReadonlyMap<string, number>;

/** Assigns a slot to each key. A key keeps its slot, and new keys take the free ones in order, so that no element has to move. */
export function slotsFor(keys: readonly string[], before: Slots, held: string | null): Slots {
  const wanted = new Set(keys);
  const free = [...before].filter(([key]) => !wanted.has(key) && key !== held).map(([, slot]) => slot);
  let next = Math.max(-1, ...before.values()) + 1;
  return new Map(keys.map((key) => [key, before.get(key) ?? free.shift() ?? next++]));
}

/**
 * Reuses the elements of rows that leave the viewport for the rows that enter it: changing a row's texts costs a fraction of creating a
 * row. The row that has the focus or is being pressed keeps its element: otherwise the press would reach another row.
 */
class RowSlots {
  #drawn: Slots = new Map();
  #held: string | null = null;

  readonly of = (keys: readonly string[]): Slots => slotsFor(keys, this.#drawn, this.#held);
  readonly settle = (drawn: Slots): void => void (this.#drawn = drawn);
  readonly hold = (key: string | null): void => void (this.#held = key);
  readonly held = (): string | null => this.#held;
}

export function useRowSlots(keys: readonly string[]) {
  const [{ of, settle, hold, held }] = useState(() => new RowSlots());
  const slots = of(keys);
  useLayoutEffect(() => settle(slots));
  return { slots, hold, held };
}

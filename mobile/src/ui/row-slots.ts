import { useLayoutEffect, useState } from 'react';

type Slots = ReadonlyMap<string, number>;

/** Each key keeps its slot; new ones take those that became free, in their order, so that nothing has to move. */
export function slotsFor(keys: readonly string[], before: Slots, held: string | null): Slots {
  const wanted = new Set(keys);
  const free = [...before].filter(([key]) => !wanted.has(key) && key !== held).map(([, slot]) => slot);
  let next = Math.max(-1, ...before.values()) + 1;
  return new Map(keys.map((key) => [key, before.get(key) ?? free.shift() ?? next++]));
}

/**
 * Lets the rows that come into view take over the elements of those that leave it: changing a row's texts costs a fraction
 * of making one. The row that has the keyboard or is being pressed is left alone, or the press would reach another one.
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

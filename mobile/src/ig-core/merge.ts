export type Order<T> = (one: T, other: T) => number;

interface Named {
  id: string;
}

export const byId: Order<Named> = (one, other) => (one.id < other.id ? -1 : Number(one.id > other.id));

/** Merges new items into a list. An item with a known id replaces the old one; `combine` can merge the two instead. */
export function mergeById<T extends Named>(
  old: readonly T[],
  items: readonly T[],
  order: Order<T>,
  combine: (old: T, next: T) => T = (_, next) => next,
): readonly T[] {
  const all = new Map(old.map((item) => [item.id, item]));
  for (const item of items) {
    const known = all.get(item.id);
    all.set(item.id, known ? combine(known, item) : item);
  }
  return [...all.values()].toSorted(order);
}

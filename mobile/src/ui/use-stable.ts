import { useCallback, useRef, useState, useSyncExternalStore } from 'react';
import type { Store } from '../core/store';
import { useStore } from './use-store';

function sameEntries(one: object, other: object): boolean {
  if (one === other) return true;
  if (Array.isArray(one) && Array.isArray(other)) return one.length === other.length && one.every((value, at) => value === other[at]);
  const keys = Object.keys(one);
  return keys.length === Object.keys(other).length && keys.every((key) => (one as never)[key] === (other as never)[key]);
}

/** The same list or record as before for as long as it holds the same things, so that what depends on it rests. */
export function useStable<T extends object>(value: T): T {
  const [kept, keep] = useState(value);
  if (sameEntries(kept, value)) return kept;
  keep(value);
  return value;
}

/** A list to choose from, the same one until it changes. What is new goes to its end: no row changes places under the pointer. */
export function useStableOrder<T>(items: readonly T[], keyOf: (item: T) => string): readonly T[] {
  const [given, setGiven] = useState(items);
  const [rows, setRows] = useState(items);
  if (items === given) return rows;
  const left = new Map(items.map((item) => [keyOf(item), item]));
  const ordered = [...new Set([...rows.map(keyOf), ...left.keys()])].flatMap((key) => left.get(key) ?? []);
  setGiven(items);
  setRows(ordered);
  return ordered;
}

/** A list or record out of a store, the same one for as long as it holds the same things. */
export function useStoreShallow<T, Picked extends object>(store: Store<T>, pick: (value: T) => Picked): Picked {
  const [steady] = useState(() => {
    let given: Picked | null = null;
    let kept: Picked | null = null;
    return (value: T): Picked => {
      const now = pick(value);
      // Long lists are compared at a change of the store and not at each drawing.
      if (now !== given && !(kept && sameEntries(kept, now))) kept = now;
      given = now;
      return kept!;
    };
  });
  return useStore(store, steady);
}

type Readable<T> = Pick<Store<T>, 'get' | 'subscribe'>;

/** What each of these stores holds; the same list until one of them changes. */
export function useStores<T>(stores: readonly Readable<T>[]): readonly T[] {
  const steady = useStable(stores);
  const kept = useRef<readonly T[]>([]);
  const watch = useCallback(
    (listener: () => void) => {
      const stops = steady.map((store) => store.subscribe(listener));
      return () => {
        for (const stop of stops) stop();
      };
    },
    [steady],
  );
  return useSyncExternalStore(watch, () => {
    const values = steady.map((store) => store.get());
    if (!sameEntries(kept.current, values)) kept.current = values;
    return kept.current;
  });
}

import { useCallback, useRef, useState, useSyncExternalStore } from 'react';
import type { Store } from '../core/store';
import { useStore } from './use-store';

function sameEntries(one: object, other: object): boolean {
  if (one === other) return true;
  if (Array.isArray(one) && Array.isArray(other)) return one.length === other.length && one.every((value, at) => value === other[at]);
  const keys = Object.keys(one);
  return keys.length === Object.keys(other).length && keys.every((key) => (one as never)[key] === (other as never)[key]);
}

/** Returns the previous list or record as long as its entries are the same, so that memos and effects that depend on it don't run again. */
export function useStable<T extends object>(value: T): T {
  const [kept, keep] = useState(value);
  if (sameEntries(kept, value)) return kept;
  keep(value);
  return value;
}

/** A list to choose from, in a stable order: new items go to its end, so that no row moves under the pointer. */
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

/** Selects a list or record from a store. Its identity changes only when one of its entries does. */
export function useStoreShallow<T, Picked extends object>(store: Store<T>, pick: (value: T) => Picked): Picked {
  const [steady] = useState(() => {
    let given: Picked | null = null;
    let kept: Picked | null = null;
    return (value: T): Picked => {
      const now = pick(value);
      // Compare only when the store has changed, not at each render: the lists may be long.
      if (now !== given && !(kept && sameEntries(kept, now))) kept = now;
      given = now;
      return kept!;
    };
  });
  return useStore(store, steady);
}

type Readable<T> = Pick<Store<T>, 'get' | 'subscribe'>;

/** The values of several stores. The list's identity changes only when one of the values does. */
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

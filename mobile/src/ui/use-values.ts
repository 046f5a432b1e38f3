import { useCallback, useRef, useState, useSyncExternalStore } from 'react';
import type { Store } from '../core/store';

function sameEntries(one: object, other: object): boolean {
  const entries = Object.entries(one);
  return entries.length === Object.keys(other).length && entries.every(([key, value]) => Object.is(value, (other as never)[key]));
}

/** The same list or record as before for as long as it holds the same things, so that what depends on it rests. */
export function useSteady<T extends object>(value: T): T {
  const [kept, keep] = useState(value);
  if (sameEntries(kept, value)) return kept;
  keep(value);
  return value;
}

type Readable<T> = Pick<Store<T>, 'get' | 'subscribe'>;

/** What each of these stores holds; the same list until one of them changes. */
export function useValues<T>(stores: readonly Readable<T>[]): readonly T[] {
  const steady = useSteady(stores);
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

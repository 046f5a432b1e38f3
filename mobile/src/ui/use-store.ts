import { useSyncExternalStore } from 'react';
import { createStore, type Store } from '../core/store';

/** Draws the view again when the picked value changes. Pick what the store holds: a new object would redraw for ever. */
export function useStore<T, Picked>(store: Store<T>, pick: (value: T) => Picked): Picked {
  return useSyncExternalStore(store.subscribe, () => pick(store.get()));
}

const nothing = createStore<null>(null);

/** Reads a store that may be missing. */
export const useMaybe = <T, Picked>(store: Store<T> | null | undefined, pick: (value: T) => Picked, fallback: Picked): Picked =>
  useStore<unknown, Picked>((store ?? nothing) as Store<unknown>, (value) => (store ? pick(value as T) : fallback));

import { useSyncExternalStore } from 'react';
import { createStore, type Store } from '../core/store';

/** Rerenders when the selected value changes. The selector must return what the store holds: a new object rerenders without end. */
export function useStore<T>(store: Store<T>): T;
export function useStore<T, Picked>(store: Store<T>, pick: (value: T) => Picked): Picked;
export function useStore<T>(store: Store<T>, pick?: (value: T) => unknown): unknown {
  return useSyncExternalStore(store.subscribe, () => (pick ? pick(store.get()) : store.get()));
}

const nothing = createStore<null>(null);

/** Reads a store that may be missing. */
export const useMaybe = <T, Picked>(store: Store<T> | null | undefined, pick: (value: T) => Picked, fallback: Picked): Picked =>
  useStore<unknown, Picked>((store ?? nothing) as Store<unknown>, (value) => (store ? pick(value as T) : fallback));

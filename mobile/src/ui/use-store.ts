import { useSyncExternalStore } from 'react';
import type { Store } from '../core/store';

/** Draws the view again when the picked value changes. Pick what the store holds: a new object would redraw for ever. */
export function useStore<T, Picked>(store: Store<T>, pick: (value: T) => Picked): Picked {
  return useSyncExternalStore(store.subscribe, () => pick(store.get()));
}

import { listen } from './listeners';

/** One value that code can read, replace and watch. */
export interface Store<T> {
  get(): T;
  /** A function is an updater of the old value; anything else is the new value itself. */
  set(next: T | ((old: T) => T)): void;
  subscribe(listener: () => void): () => void;
}
export type Observable<T> = Store<T>;

function holder<T>(initial: T, walk: (listeners: Set<() => void>) => Iterable<() => void>): Store<T> {
  let value = initial;
  const listeners = new Set<() => void>();
  return {
    get: () => value,
    set(next) {
      const made = typeof next === 'function' ? (next as (old: T) => T)(value) : next;
      if (Object.is(made, value)) return;
      value = made;
      for (const listener of walk(listeners)) listener();
    },
    subscribe: (listener) => listen(listeners, listener),
  };
}

/** Reports a change to the live set: a listener added meanwhile hears it too, one removed before its turn doesn't. */
export const createStore = <T>(initial: T): Store<T> => holder(initial, (listeners) => listeners);

/** Reports a change to those who listened when it happened. */
export const createObservable = <T>(initial: T): Observable<T> => holder(initial, (listeners) => [...listeners]);

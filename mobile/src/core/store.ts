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

/** Calls the current set of listeners: one that is added during a report is called, too; one that is removed before its turn isn't. */
export const createStore = <T>(initial: T): Store<T> => holder(initial, (listeners) => listeners);

/** Calls the listeners that were there when the value changed, even if they are removed or others added during the report. */
export const createObservable = <T>(initial: T): Observable<T> => holder(initial, (listeners) => [...listeners]);

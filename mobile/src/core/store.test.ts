import { expect, test } from 'vitest';
import { createObservable, createStore } from './store';

test('listeners are called once per real change, and values are compared by identity', () => {
  const store = createStore<number>(Number.NaN);
  const seen: number[] = [];
  const stop = store.subscribe(() => seen.push(store.get()));
  store.set(Number.NaN);
  store.set(-0);
  store.set(0);
  store.set((old) => old + 1);
  store.set(1);
  stop();
  stop();
  store.set(2);
  expect(seen).toEqual([-0, 0, 1]);
});

test('listeners added or removed during a report: a store calls the current ones, an observable those from before it', () => {
  for (const [create, calls] of [
    [createStore, ['first', 'added']],
    [createObservable, ['first', 'removed']],
  ] as const) {
    const heard: string[] = [];
    const value = create(0);
    value.subscribe(() => {
      heard.push('first');
      stop();
      value.subscribe(() => heard.push('added'));
    });
    const stop = value.subscribe(() => heard.push('removed'));
    value.set(1);
    expect(heard).toEqual(calls);
  }
});

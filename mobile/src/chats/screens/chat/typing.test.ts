import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ChatEvent } from '../../../core/realtime';
import { createStore } from '../../../core/store';
import { Typing } from './typing';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a member is shown as typing until they stop, send a message, or the connection is lost', () => {
  const up = createStore(true);
  let hear = (_id: number) => {};
  let tell = (_event: ChatEvent) => {};
  let told = 0;
  const channel = { typing: () => void told++, leave: () => (hear = () => {}) };
  const join = (_id: string, listener: (id: number) => void) => {
    hear = listener;
    return channel;
  };
  const onEvent = (listener: typeof tell) => {
    tell = listener;
    return () => {};
  };
  const typing = new Typing({ up, join }, { onEvent }, 'c1');
  const stop = typing.follow();

  hear(7);
  vi.advanceTimersByTime(4000);
  hear(7);
  // The second notice restarts the timeout.
  vi.advanceTimersByTime(4000);
  expect(typing.typers.get()).toEqual([7]);
  vi.advanceTimersByTime(1000);
  expect(typing.typers.get()).toEqual([]);

  hear(7);
  hear(8);
  tell({ conversation_id: 'c1', what: 'message', message_id: 'm', actor_id: 7 });
  expect(typing.typers.get()).toEqual([8]);
  up.set(false);
  expect(typing.typers.get()).toEqual([]);
  up.set(true);

  typing.typed();
  typing.typed();
  vi.advanceTimersByTime(3001);
  typing.typed();
  expect(told).toBe(2);
  stop();
});

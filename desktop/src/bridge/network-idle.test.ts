import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { clearFrameData } from '../window/frame-data';
import { trackRequest, networkIdle } from './network-idle';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A POST that is answered when the test calls the returned function. */
function post(): () => void {
  let answer = () => {};
  void trackRequest(new Promise<void>((done) => (answer = done)));
  return answer;
}

async function ending(): Promise<() => boolean> {
  let ended = false;
  void networkIdle().then(() => (ended = true));
  await vi.advanceTimersByTimeAsync(0);
  return () => ended;
}

test('a quit waits for running requests and those that follow, for three seconds at most', async () => {
  const idle = await ending();
  await vi.advanceTimersByTimeAsync(299);
  expect(idle()).toBe(false);
  await vi.advanceTimersByTimeAsync(1);
  expect(idle()).toBe(true);

  // A message was sent right before the quit: its POST starts only after the quit has begun.
  const written = await ending();
  await vi.advanceTimersByTimeAsync(200);
  const first = post();
  await vi.advanceTimersByTimeAsync(1000);
  first();
  await vi.advanceTimersByTimeAsync(100);
  const second = post();
  await vi.advanceTimersByTimeAsync(1000);
  expect(written()).toBe(false);
  second();
  await vi.advanceTimersByTimeAsync(299);
  expect(written()).toBe(false);
  await vi.advanceTimersByTimeAsync(1);
  expect(written()).toBe(true);

  const answer = post();
  const late = await ending();
  await vi.advanceTimersByTimeAsync(2999);
  expect(late()).toBe(false);
  await vi.advanceTimersByTimeAsync(1);
  expect(late()).toBe(true);
  answer();
});

test('the data of mini apps is cleared only after the sign-out request has ended', async () => {
  const log: string[] = [];
  const answer = post();
  clearFrameData({ clearData: async () => void log.push('cleared') }, 'https://chat.example');
  await vi.advanceTimersByTimeAsync(2000);
  log.push('answered');
  answer();
  await vi.advanceTimersByTimeAsync(0);
  expect(log).toEqual(['answered', 'cleared']);
});

/*
 * Runs the real Telegram lifecycle against fake accounts, a fake worker and a mocked clock. The
 * fakes write their calls into one log, so each test changes the session, the window or the
 * worker, and then compares the calls heard since its last look. The log keeps the order of calls,
 * which shows that account starts and stops run in turn, while the online state is told at once.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createStore } from '../core/store';
import type { TgAccounts } from './accounts';
import { startTelegramLifecycle } from './lifecycle';
import type { TdHub } from './td-hub';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** Fake accounts that log their calls, and a worker that the test can kill. */
function telegram() {
  const log: string[] = [];
  const hub = { isLost: false, recover: () => void (hub.isLost = false) };
  const failing = { on: false };
  const run = (line: string) => async () => {
    log.push(line);
    await Promise.resolve();
    // Fails only after the call was logged, so that a failed start or restart still appears in the
    // log.
    if (failing.on) throw new Error('no client');
  };
  const state = createStore({ phase: 'signed_out' });
  const shown = createStore(true);
  let user: { id: number } | null = null;
  let lost = () => {};
  const ready = {
    isReady: true,
    client: { invoke: async ({ value }: { value: { value: boolean } }) => log.push(`online ${value.value}`) },
  };
  const accounts = {
    start: (id: number) => run(`start ${id}`)(),
    stop: run('stop'),
    restart: run('restart'),
    ready: () => [ready],
    onOpen: () => () => {},
  };
  const life = startTelegramLifecycle({
    session: { state, user: () => user },
    accounts: accounts as unknown as TgAccounts,
    hub: hub as unknown as TdHub,
    shown,
    onTransportLost: (listener) => ((lost = listener), () => (lost = () => {})),
    onUnavailable: (gone) => log.push(gone ? 'unavailable' : 'available'),
    afterStart: async (id) => log.push(`after ${id}`),
  });
  /** Advances the clock, then returns the calls since the last time. */
  const heard = async (milliseconds = 0) => {
    await vi.advanceTimersByTimeAsync(milliseconds);
    return log.splice(0);
  };
  const session = (phase: string, id: number | null) => {
    // The user must change before the phase is set, because the lifecycle reads the user while it
    // handles the change of phase.
    user = id === null ? null : { id };
    state.set({ phase });
  };
  const kill = () => {
    // Set before the loss is reported, as a recovery does nothing while the worker counts as
    // running and the last start succeeded.
    hub.isLost = true;
    lost();
  };
  return { life, heard, session, kill, failing, shown };
}

test('the accounts start, stop and go online with the session and the window', async () => {
  const { heard, session, shown } = telegram();
  session('locked', 1);
  expect(await heard()).toEqual(['start 1', 'after 1']);
  session('ready', 1);
  // The same user is started again after the unlock, but "after 1" is missing because it runs only
  // once per user until a sign-out or a change of user.
  expect(await heard()).toEqual(['online true', 'start 1']);
  shown.set(false);
  shown.set(true);
  expect(await heard()).toEqual(['online false', 'online true']);
  session('offline', null);
  session('ready', 1);
  expect(await heard()).toEqual(['online false', 'online true', 'start 1']);
  session('ready', 2);
  session('signed_out', null);
  // The start of user 2 was already queued and still runs before the stop. There is no "after 2",
  // since that user has left when the start finishes.
  expect(await heard()).toEqual(['online false', 'start 2', 'stop']);
});

test('a crashed worker is restarted after growing delays, and after five crashes only on request', async () => {
  const { life, heard, session, kill, shown } = telegram();
  session('ready', 1);
  await heard();
  kill();
  expect(await heard()).toEqual(['restart']);
  // Each pair holds the time from the last restart to the next crash, and the wait that is left.
  // The second crash has a delay of 4000 ms counted from the last restart, so 3000 ms are left
  // after 1000 ms. Delays of 8000 and 16,000 ms then leave 7000 and 15,000 ms.
  for (const [after, wait] of [
    [1000, 3000],
    [1000, 7000],
    [1000, 15_000],
  ] as const) {
    await heard(after);
    kill();
    // A second report during the wait must neither count as another crash nor start a second
    // timer.
    kill();
    expect(await heard(wait - 1)).toEqual([]);
    expect(await heard(1)).toEqual(['restart']);
  }
  kill();
  expect(await heard(100_000)).toEqual(['unavailable']);
  kill();
  // Showing the window recovers a lost worker even after the automatic restarts were given up, but
  // only retry() reports it as available again.
  shown.set(false);
  shown.set(true);
  expect(await heard()).toEqual(['online false', 'restart']);
  life.retry();
  expect(await heard()).toEqual(['available']);
  kill();
  expect(await heard()).toEqual(['restart']);
  await heard(300_000);
  kill();
  expect(await heard()).toEqual(['restart']);
});

test('a failed start is retried although the worker is running', async () => {
  const { life, heard, session, failing } = telegram();
  failing.on = true;
  session('locked', 1);
  expect(await heard()).toEqual(['start 1']);
  // Every failure counts as a crash 1000 ms later. The restarts therefore come at 1000, 5000,
  // 13,000 and 29,000 ms, and the fifth failure is counted at 30,000 ms.
  expect(await heard(60_000)).toEqual(['restart', 'restart', 'restart', 'restart', 'unavailable']);
  failing.on = false;
  life.retry();
  expect(await heard(60_000)).toEqual(['available', 'restart', 'after 1']);
});

test('a crashed worker is not restarted after a sign-out', async () => {
  const { heard, session, kill } = telegram();
  session('locked', 1);
  await heard();
  kill();
  await heard();
  kill();
  // The second crash left a restart waiting for 4000 ms, which the sign-out must cancel.
  session('signed_out', null);
  expect(await heard(100_000)).toEqual(['stop']);
  kill();
  expect(await heard(100_000)).toEqual([]);
});

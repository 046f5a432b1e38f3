import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { windowShown } from '../desktop/window-shown';
import { startLifecycle, type LifecycleServices } from './lifecycle';
import { KEY_IDLE_MS, POLL_MS } from './limits';
import { createStore } from './store';

function page() {
  const log: string[] = [];
  const heard = new Map<string, (event?: unknown) => void>();
  const state = createStore({ phase: 'locked', user: { id: 7, locale: 'uk' } as { id: number; locale: string } | null });
  const up = createStore(false);
  const key = { present: true };
  const list = createStore({ failed: false });
  /** Whether the site answers. */
  const site = { there: true };
  const ask = async (what: string) => {
    log.push(what);
    if (!site.there) throw new Error('offline');
  };
  const lock = () => {
    key.present = false;
    if (state.get().phase === 'ready') state.set((old) => ({ ...old, phase: 'locked' }));
  };
  const session = {
    state,
    user: () => state.get().user,
    lockNow: lock,
    lockIfExpired: () => void (key.present || lock()),
    touch: () => void log.push('touch'),
    start: async () => (log.push('start'), phase('locked')),
  };
  const on = (name: string) => (listener: (event?: unknown) => void) => {
    heard.set(name, listener);
    return () => void heard.delete(name);
  };
  const realtime = {
    up,
    connect: (id: number) => void log.push(`connect ${id}`),
    disconnect: () => (log.push('disconnect'), up.set(false)),
    onChat: on('chat'),
    onCall: on('call'),
    onListening: on('listening'),
  };
  const chats = {
    list,
    refreshList: () =>
      ask('list').then(
        () => list.set({ failed: false }),
        () => list.set({ failed: true }),
      ),
    handleEvent: (event: unknown) => void log.push(`chat ${event}`),
  };
  const calls = {
    look: () => ask('call'),
    handleEvent: (event: unknown) => void log.push(`ring ${event}`),
    own: () => false,
  };
  const meeting = { on: false };
  const groupCalls = { active: () => meeting.on };
  vi.stubGlobal('document', new EventTarget());
  vi.stubGlobal('tessarine', { ui: { setLocale: (locale: string) => log.push(locale), onLocked: on('locked') } });
  const phase = (next: string) => state.set((old) => ({ ...old, phase: next }));
  const api = { refreshCsrf: () => ask('reach') };
  const stop = startLifecycle({ api, session, realtime, chats, calls, groupCalls } as unknown as LifecycleServices);
  /** The log entries since the last call. */
  const since = () => log.splice(0);
  return { stop, phase, state, up, key, heard, since, meeting, site };
}

beforeEach(() => {
  vi.useFakeTimers();
  windowShown.set(false);
});
afterEach(() => void vi.useRealTimers());

test('a ready session connects, and polls only while the realtime connection is down', () => {
  const { phase, up, since, heard, stop } = page();
  vi.advanceTimersByTime(POLL_MS);
  expect(since()).toEqual(['uk']);
  phase('ready');
  expect(since()).toEqual(['connect 7', 'list', 'call']);
  vi.advanceTimersByTime(POLL_MS - 1);
  expect(since()).toEqual([]);
  vi.advanceTimersByTime(1);
  expect(since()).toEqual(['list', 'call']);
  up.set(true);
  heard.get('listening')!();
  heard.get('chat')!('event');
  heard.get('call')!('event');
  vi.advanceTimersByTime(3 * POLL_MS);
  expect(since()).toEqual(['list', 'call', 'chat event', 'ring event']);
  phase('locked');
  vi.advanceTimersByTime(3 * POLL_MS);
  expect(since()).toEqual(['disconnect']);
  phase('ready');
  stop();
  since();
  vi.advanceTimersByTime(2 * KEY_IDLE_MS);
  expect([since(), vi.getTimerCount(), heard.size]).toEqual([[], 0, 0]);
});

test('a request that fails after a reconnect is retried with growing pauses, until it succeeds or the app locks', async () => {
  const { phase, up, since, heard, site, stop } = page();
  phase('ready');
  up.set(true);
  const cut = async () => {
    site.there = false;
    heard.get('listening')!();
    await vi.advanceTimersByTimeAsync(0);
    since();
  };
  await cut();
  await vi.advanceTimersByTimeAsync(POLL_MS);
  expect(since().toSorted()).toEqual(['call', 'list']);
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  const asked = since().length;
  // The retries are 15 to 30 seconds apart.
  expect([asked >= 2 * 20, asked <= 2 * 44]).toEqual([true, true]);
  site.there = true;
  await vi.advanceTimersByTimeAsync(30_000);
  expect(since().toSorted()).toEqual(['call', 'list']);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(since()).toEqual([]);

  await cut();
  phase('locked');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(since()).toEqual(['disconnect']);
  stop();
  expect(vi.getTimerCount()).toBe(0);
});

test('an app that starts offline retries by itself, and shows "Try again" until the site answers', async () => {
  const { phase, state, since, site, stop } = page();
  since();
  site.there = false;
  phase('offline');
  await vi.advanceTimersByTimeAsync(POLL_MS);
  expect([since(), state.get().phase]).toEqual([['reach'], 'offline']);
  site.there = true;
  await vi.advanceTimersByTimeAsync(2 * POLL_MS);
  expect([since(), state.get().phase]).toEqual([['reach', 'start'], 'locked']);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(since()).toEqual([]);
  phase('offline');
  stop();
  expect(vi.getTimerCount()).toBe(0);
});

test('a hidden window stays connected; when it is shown again, it locks if the key has expired, else it refreshes', () => {
  const { phase, key, since } = page();
  phase('ready');
  windowShown.set(true);
  since();
  windowShown.set(false);
  vi.advanceTimersByTime(POLL_MS);
  expect(since()).toEqual(['list', 'call']);
  windowShown.set(true);
  expect(since()).toEqual(['touch', 'connect 7', 'list', 'call']);
  windowShown.set(false);
  key.present = false;
  windowShown.set(true);
  expect(since()).toEqual(['disconnect']);
});

test('the app locks after thirty minutes without real key presses, and at once with the system', () => {
  const { phase, state, heard, key, since } = page();
  const press = (trusted: boolean) => document.dispatchEvent(Object.defineProperty(new Event('keydown'), 'isTrusted', { value: trusted }));
  phase('ready');
  since();
  vi.advanceTimersByTime(KEY_IDLE_MS - 2000);
  press(false);
  vi.advanceTimersByTime(1000);
  press(true);
  vi.advanceTimersByTime(1000);
  press(true);
  expect(since().filter((entry) => entry === 'touch')).toEqual(['touch']);
  vi.advanceTimersByTime(KEY_IDLE_MS - 1);
  expect(state.get().phase).toBe('ready');
  vi.advanceTimersByTime(1);
  expect(state.get().phase).toBe('locked');
  key.present = true;
  phase('ready');
  heard.get('locked')!();
  expect(state.get().phase).toBe('locked');
});

test('a group call keeps the app unlocked until it ends', () => {
  const { phase, state, meeting } = page();
  phase('ready');
  meeting.on = true;
  vi.advanceTimersByTime(3 * KEY_IDLE_MS);
  expect(state.get().phase).toBe('ready');
  meeting.on = false;
  vi.advanceTimersByTime(KEY_IDLE_MS);
  expect(state.get().phase).toBe('locked');
});

test('the shell is told the language of the user, once per change', () => {
  const { state, since } = page();
  state.set({ phase: 'locked', user: { id: 7, locale: 'uk' } });
  state.set({ phase: 'locked', user: { id: 7, locale: 'de' } });
  state.set({ phase: 'signed_out', user: null });
  expect(since()).toEqual(['uk', 'en']);
});

import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { KdfUnavailableError, derivePasswordKey, prepareDerivation, withSharedWorkers } from './argon2';

/** A fake of the page's `Worker`. */
class PageWorker {
  static started: PageWorker[] = [];
  static answer: object = { key: new Uint8Array(32).fill(1) };
  onmessage: ((event: { data: object }) => void) | null = null;
  onerror: ((event: { message: string }) => void) | null = null;
  ended = false;
  constructor() {
    PageWorker.started.push(this);
  }
  postMessage() {
    if (!this.ended) queueMicrotask(() => this.onmessage?.({ data: PageWorker.answer }));
  }
  terminate() {
    this.ended = true;
  }
}

const derive = () => derivePasswordKey('password', new Uint8Array(16), 2, 67_108_864);
const ended = () => PageWorker.started.map((worker) => worker.ended);

beforeEach(() => {
  PageWorker.started = [];
  vi.stubGlobal('Worker', PageWorker);
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it('uses the worker that was started early, and stops each worker after its task', async () => {
  prepareDerivation();
  prepareDerivation();
  expect(await derive()).toEqual(new Uint8Array(32).fill(1));
  expect(ended()).toEqual([true]);
  await derive();
  expect(ended()).toEqual([true, true]);
});

it('stops an early worker that is not used or failed to start', async () => {
  prepareDerivation();
  vi.advanceTimersByTime(60_000);
  expect(ended()).toEqual([true]);
  prepareDerivation();
  PageWorker.started[1]!.onerror!({ message: 'blocked' });
  await derive();
  expect(ended()).toEqual([true, true, true]);
});

it('shares workers within a task, and stops them even if the task fails', async () => {
  const series = withSharedWorkers(async () => {
    await derive();
    await derive();
    expect(ended()).toEqual([false]);
    await Promise.all([derive(), derive()]);
    expect(ended()).toEqual([false, false]);
    throw new Error('refused');
  });
  await expect(series).rejects.toThrow('refused');
  await derive();
  expect(ended()).toEqual([true, true, true]);
});

it('reports a lack of memory', async () => {
  PageWorker.answer = { failure: 'out of memory' };
  await expect(derive()).rejects.toEqual(new KdfUnavailableError('out of memory'));
  expect(ended()).toEqual([true]);
});

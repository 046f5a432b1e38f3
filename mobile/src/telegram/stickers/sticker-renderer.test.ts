import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type WorkerRequest, StickerRenderer } from './sticker-renderer';

class FakeWorker {
  onmessage: ((event: { data: unknown }) => void) | null = null;
  onerror: (() => void) | null = null;
  readonly asked: string[] = [];
  ended = false;
  postMessage(order: WorkerRequest): void {
    this.asked.push('frame' in order ? `${order.id}${order.json ? ' anew' : ''}` : `${order.id} left`);
  }
  say(data: unknown): void {
    this.onmessage!({ data });
  }
  terminate(): void {
    this.ended = true;
  }
}

const SECOND = 1000;
const PICTURE = { pixels: new ArrayBuffer(4), isNew: true };
let players: FakeWorker[];
let benchmarks: FakeWorker[];
let renderer: StickerRenderer;
const startIn = (list: FakeWorker[]) => () => {
  list.push(new FakeWorker());
  return list.at(-1) as unknown as Worker;
};
const ask = (id: number) => renderer.render({ v: '5', layers: [] }, { id, frame: 0, side: 9 });

beforeEach(() => {
  vi.useFakeTimers();
  [players, benchmarks] = [[], []];
  renderer = new StickerRenderer(startIn(players), startIn(benchmarks));
});
afterEach(() => void vi.useRealTimers());

test('a sticker that takes longer than a fixed amount of work is given up, and the others continue', async () => {
  const [slow, gone, other] = [renderer.newId(), renderer.newId(), renderer.newId()];
  const first = ask(slow);
  vi.advanceTimersByTime(60 * SECOND);
  expect(benchmarks).toEqual([]);
  players[0]!.say('ready');

  // A busy machine: neither worker makes progress, but the player answers in the end.
  vi.advanceTimersByTime(60 * SECOND);
  expect(benchmarks).toHaveLength(1);
  players[0]!.say(PICTURE);
  vi.advanceTimersByTime(SECOND);
  expect([await first, benchmarks[0]!.ended, players[0]!.ended]).toEqual([PICTURE, true, false]);

  const answers = [ask(slow), ask(gone), ask(other)];
  renderer.remove(gone);
  vi.advanceTimersByTime(SECOND);
  benchmarks[1]!.say(1);
  // The player's answer may have arrived without being handled yet.
  expect(players[0]!.ended).toBe(false);
  vi.advanceTimersByTime(SECOND);
  expect([players[0]!.ended, players[1]!.asked]).toEqual([true, [`${other} anew`]]);
  players[1]!.say('ready');
  players[1]!.say(PICTURE);
  expect(await Promise.all(answers)).toEqual([null, null, PICTURE]);
});

test('a new worker gets the cached JSON, since serializing many large animations again would block the page', async () => {
  const toJSON = vi.fn(() => '');
  const task = { id: renderer.newId(), frame: 0, side: 9 };
  const broken = ask(renderer.newId());
  const other = renderer.render({ toJSON }, task);
  players[0]!.onerror!();
  players[1]!.say(PICTURE);
  expect([await broken, await other]).toEqual([null, PICTURE]);
  expect([players[1]!.asked, toJSON.mock.calls.length]).toEqual([[`${task.id} anew`], 1]);
});

test('an idle worker is terminated, and the next frame starts a new one', () => {
  const id = renderer.newId();
  void ask(id);
  players[0]!.say('ready');
  players[0]!.say(PICTURE);
  vi.advanceTimersByTime(5 * SECOND);
  void ask(id);
  players[0]!.say(PICTURE);
  expect([players[0]!.asked, players[0]!.ended]).toEqual([[`${id} anew`, `${id}`], false]);
  vi.advanceTimersByTime(60 * SECOND);
  expect([players[0]!.ended, vi.getTimerCount()]).toEqual([true, 0]);
  void ask(id);
  renderer.remove(id);
  expect(players[1]!.asked).toEqual([`${id} anew`, `${id} left`]);
});

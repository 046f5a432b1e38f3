import { expect, test } from 'vitest';
import { HoldRecorder, type RecordPort } from './hold-recorder';

function recorderWith(port: Partial<RecordPort> = {}, send = (_uri: string, _secs: number): unknown => undefined) {
  const log: string[] = [];
  const ticks = new Set<() => void>();
  let now = 0;
  const recorder = new HoldRecorder(
    { start: async () => {}, stop: async () => 'file', ...port },
    (uri, secs) => log.push(`send ${secs}`) && send(uri, secs),
    () => log.push('discard'),
    {
      now: () => now,
      every(_, tick) {
        ticks.add(tick);
        return () => ticks.delete(tick);
      },
    },
  );
  const pass = (ms: number) => {
    now += ms;
    for (const tick of ticks) tick();
  };
  return { recorder, log, pass, ticks };
}

test.each([
  [499, false, 'discard'],
  [500, false, 'send 1'],
  [2600, false, 'send 3'],
  [2600, true, 'discard'],
  // It was sent at the maximum length, before the release.
  [301_000, true, 'send 300'],
])('held for %i ms, cancel %s: %s', async (ms, cancel, outcome) => {
  const { recorder, log, pass, ticks } = recorderWith();
  await recorder.press();
  pass(ms);
  await recorder.release(cancel);
  await expect.poll(() => log).toEqual([outcome]);
  expect([recorder.state.get(), ticks.size]).toEqual([{ recording: false, secs: 0 }, 0]);
});

test('a release during a slow start cancels the recording', async () => {
  const starts: (() => void)[] = [];
  const { recorder, log, pass, ticks } = recorderWith({ start: () => new Promise((started) => starts.push(started)) });
  const pressed = recorder.press();
  await recorder.press();
  pass(5000);
  expect(await recorder.dispose()).toBe(true);
  starts[0]!();
  await pressed;
  expect([log, starts.length, ticks.size, await recorder.dispose()]).toEqual([['discard'], 1, 0, false]);
});

test('recording works again after a failed start, and the file is deleted if sending fails', async () => {
  const failures = [new Error('busy')];
  const start = () => (failures.length > 0 ? Promise.reject(failures.pop()) : Promise.resolve());
  const { recorder, log, pass } = recorderWith({ start }, () => Promise.reject(new Error('gone')));
  await expect(recorder.press()).rejects.toThrow('busy');
  await recorder.press();
  pass(1900);
  expect(recorder.state.get()).toEqual({ recording: true, secs: 1 });
  await expect(recorder.release(false)).rejects.toThrow('gone');
  expect(log).toEqual(['send 2', 'discard']);
});

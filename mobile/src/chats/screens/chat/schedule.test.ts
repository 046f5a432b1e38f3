import { afterEach, expect, test, vi } from 'vitest';
import { localInputValue } from '../../../ui/date-time-input';
import { parseScheduleInput } from './schedule';

afterEach(() => void vi.unstubAllEnvs());

test('a message can be scheduled between one minute and 30 days ahead', () => {
  const now = new Date(2026, 4, 10, 12, 0, 30).getTime();
  const at = (...parts: [number, number, number, number]) => localInputValue(new Date(2026, ...parts));
  const cases = [
    [at(4, 10, 12, 1), false],
    [at(4, 10, 12, 2), true],
    [at(5, 9, 12, 0), true],
    [at(5, 9, 12, 1), false],
    ['2026-05-11T12:00:00', false],
    ['', false],
  ] as const;
  for (const [value, allowed] of cases) {
    expect([value, parseScheduleInput(value, now)]).toEqual([value, allowed ? new Date(value).getTime() / 1000 : null]);
  }
  // February has no 30th day.
  expect(parseScheduleInput('2026-02-30T12:00', new Date(2026, 1, 20).getTime())).toBe(null);
});

test('in the hour that is repeated when the clocks go back, the next matching time counts', () => {
  vi.stubEnv('TZ', 'Europe/Kyiv');
  // In Kyiv the clocks go back from 4:00 to 3:00 at 1:00 UTC.
  const now = Date.UTC(2026, 9, 25, 0, 30);
  expect(parseScheduleInput(localInputValue(new Date(now + 3_600_000)), now)).toBe(now / 1000 + 3600);
  expect(parseScheduleInput('2026-10-25T03:40', now)).toBe(now / 1000 + 600);
});

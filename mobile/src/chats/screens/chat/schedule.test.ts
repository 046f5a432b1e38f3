import { afterEach, expect, test, vi } from 'vitest';
import { localInputValue } from '../../../ui/date-time-input';
import { parseScheduleInput } from './schedule';

afterEach(() => void vi.unstubAllEnvs());

test('a message can wait from a minute to 30 days', () => {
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
  // A day that its month lacks.
  expect(parseScheduleInput('2026-02-30T12:00', new Date(2026, 1, 20).getTime())).toBe(null);
});

test('where an hour comes twice, the one that is still to come counts', () => {
  vi.stubEnv('TZ', 'Europe/Kyiv');
  // The clocks go back from four to three at one o'clock, universal time.
  const now = Date.UTC(2026, 9, 25, 0, 30);
  expect(parseScheduleInput(localInputValue(new Date(now + 3_600_000)), now)).toBe(now / 1000 + 3600);
  expect(parseScheduleInput('2026-10-25T03:40', now)).toBe(now / 1000 + 600);
});

import { afterAll, expect, test, vi } from 'vitest';
import { setLocale } from '../i18n';
import { clockTime, dayLabel, formatDateTime, formatTime, lastSeen, sizeLabel } from './labels';

const at = (...parts: [number, number, number, number?, number?]) => new Date(...parts);

afterAll(() => setLocale('en'));

test('dates and times are as short as the day allows', () => {
  const cases: [then: Date, now: Date, time: string, dateTime: string, day: string, seen: string][] = [
    [at(2026, 5, 10, 9, 5), at(2026, 5, 10, 23, 59), '09:05', '09:05', 'Today', 'last seen at 09:05'],
    [at(2026, 5, 9, 23, 59), at(2026, 5, 10, 0, 1), '9 Jun', '9 Jun, 23:59', 'Yesterday', 'last seen yesterday at 23:59'],
    [at(2024, 1, 29, 9, 5), at(2024, 2, 1, 8), '29 Feb', '29 Feb, 09:05', 'Yesterday', 'last seen yesterday at 09:05'],
    [at(2026, 2, 5, 9, 5), at(2026, 5, 10), '5 Mar', '5 Mar, 09:05', '5 March', 'last seen 5 March at 09:05'],
    [
      at(2025, 11, 31, 9, 5),
      at(2026, 0, 2),
      '31 Dec 2025',
      '31 Dec 2025, 09:05',
      '31 December 2025',
      'last seen 31 December 2025 at 09:05',
    ],
  ];
  for (const [then, now, ...labels] of cases) {
    const seconds = then.getTime() / 1000;
    expect([formatTime, formatDateTime, dayLabel, lastSeen].map((label) => label(seconds, now))).toEqual(labels);
  }
  setLocale('uk');
  expect(dayLabel(at(2026, 2, 5).getTime() / 1000, at(2026, 5, 10))).toBe('5 березня');
});

test('times follow the computer into another time zone, with its summer time', () => {
  const inZone = (zone: string, ...days: Date[]) => (vi.stubEnv('TZ', zone), days.map((day) => clockTime(day.getTime() / 1000)));
  const days = [new Date('2026-01-15T12:00Z'), new Date('2026-07-15T12:00Z')];
  const times = ['UTC', 'Europe/Kyiv', 'Europe/Warsaw', 'Asia/Kathmandu'].map((zone) => inZone(zone, ...days).join(' '));
  vi.unstubAllEnvs();
  expect(times).toEqual(['12:00 12:00', '14:00 15:00', '13:00 14:00', '17:45 17:45']);
});

test('a size is counted in whole KB, then in tenths of MB', () => {
  setLocale('en');
  expect([100, 1536, 1_572_864].map(sizeLabel)).toEqual(['1 KB', '2 KB', '1.5 MB']);
});

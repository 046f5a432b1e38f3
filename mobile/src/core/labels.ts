import { locale, t } from '../i18n';

// All times are seconds since 1970, shown in the computer's own time zone.

const FIELDS = {
  time: { hour: '2-digit', minute: '2-digit' },
  short: { day: 'numeric', month: 'short' },
  shortYear: { day: 'numeric', month: 'short', year: 'numeric' },
  long: { day: 'numeric', month: 'long' },
  longYear: { day: 'numeric', month: 'long', year: 'numeric' },
} as const satisfies Record<string, Intl.DateTimeFormatOptions>;

const formats = new Map<string, Intl.DateTimeFormat>();

function write(seconds: number, fields: keyof typeof FIELDS): string {
  const tag = locale() === 'uk' ? 'uk-UA' : 'en-GB';
  const key = `${tag} ${fields}`;
  let format = formats.get(key);
  // A format is slow to create, and a list shows hundreds of dates.
  if (!format) formats.set(key, (format = new Intl.DateTimeFormat(tag, { ...FIELDS[fields], timeZone: 'UTC' })));
  const ms = seconds * 1000;
  // A format keeps its time zone, but the computer may move to another one. So format in UTC, shifted by the current offset.
  return format.format(ms - new Date(ms).getTimezoneOffset() * 60_000);
}

/** Compares calendar dates: a day is not always 24 hours long. */
function isDay(seconds: number, now: Date, daysAgo: number): boolean {
  const day = new Date(now.getFullYear(), now.getMonth(), now.getDate() - daysAgo);
  return new Date(seconds * 1000).toDateString() === day.toDateString();
}
const isToday = (seconds: number, now: Date) => isDay(seconds, now, 0);
const isYesterday = (seconds: number, now: Date) => isDay(seconds, now, 1);

const sameYear = (seconds: number, now: Date) => new Date(seconds * 1000).getFullYear() === now.getFullYear();

/** "09:05" */
export const clockTime = (seconds: number): string => write(seconds, 'time');

/** "09:05" today, else "5 Mar" or "5 Mar 2024" */
export function formatTime(seconds: number, now = new Date()): string {
  if (isToday(seconds, now)) return clockTime(seconds);
  return write(seconds, sameYear(seconds, now) ? 'short' : 'shortYear');
}

/** "09:05" today, else "5 Mar, 09:05" */
export function formatDateTime(seconds: number, now = new Date()): string {
  const date = formatTime(seconds, now);
  return isToday(seconds, now) ? date : `${date}, ${clockTime(seconds)}`;
}

const longDate = (seconds: number, now: Date) => write(seconds, sameYear(seconds, now) ? 'long' : 'longYear');

/** "Today", "Yesterday", "5 March" or "5 March 2024" */
export function dayLabel(seconds: number, now = new Date()): string {
  if (isToday(seconds, now)) return t('date_today');
  return isYesterday(seconds, now) ? t('date_yesterday') : longDate(seconds, now);
}

/** "last seen at 09:05" and so on */
export function lastSeen(seconds: number, now = new Date()): string {
  const time = clockTime(seconds);
  if (isToday(seconds, now)) return t('shell_seen_today', { time });
  return isYesterday(seconds, now) ? t('shell_seen_yesterday', { time }) : t('shell_seen_date', { date: longDate(seconds, now), time });
}

/** "7:05"; "62:05" beyond an hour */
export const minutes = (seconds: number): string => `${Math.floor(seconds / 60)}:${String(Math.floor(seconds % 60)).padStart(2, '0')}`;

const MIB = 1024 * 1024;

/** "12 KB" or "1.5 MB" */
export const sizeLabel = (bytes: number): string =>
  bytes < MIB ? t('file_size_kb', { size: Math.max(1, Math.round(bytes / 1024)) }) : t('file_size_mb', { size: (bytes / MIB).toFixed(1) });

import { localInputValue } from '../../../ui/date-time-input';

/** The earliest and the latest time that can be chosen, counted from now. */
export const SCHEDULE_MIN_SECONDS = 60;
export const SCHEDULE_MAX_DAYS = 30;

/** Converts a date field's local time to seconds since 1970. Null for a time that doesn't exist or can't be chosen. */
export function parseScheduleInput(value: string, now: number): number | null {
  if (!/^\d{4}-\d\d-\d\dT\d\d:\d\d$/.test(value)) return null;
  const date = new Date(value);
  // `Date` accepts times that don't exist and changes them: February 30, or an hour that daylight saving time skips.
  if (Number.isNaN(date.getTime()) || localInputValue(date) !== value) return null;
  const first = date.getTime() / 1000;
  // When the clocks go back, an hour is repeated, or half an hour in some zones. The second pass counts once the first is over.
  const again = [first + 1800, first + 3600].filter((seconds) => localInputValue(new Date(seconds * 1000)) === value);
  const canBeChosen = (seconds: number) => {
    const ahead = seconds - Math.floor(now / 1000);
    return ahead >= SCHEDULE_MIN_SECONDS && ahead <= SCHEDULE_MAX_DAYS * 86_400;
  };
  return [first, ...again].find(canBeChosen) ?? null;
}

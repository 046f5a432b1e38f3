import { localInputValue } from '../../../ui/date-time-input';

/** The earliest and the latest time that may be chosen, from now. */
export const SCHEDULE_MIN_SECONDS = 60;
export const SCHEDULE_MAX_DAYS = 30;

/** The seconds since 1970 of a date field's local time; null for one that doesn't exist or can't be chosen. */
export function parseScheduleInput(value: string, now: number): number | null {
  if (!/^\d{4}-\d\d-\d\dT\d\d:\d\d$/.test(value)) return null;
  const date = new Date(value);
  // A day that the month lacks, or an hour that daylight saving leaves out, comes back as another one.
  if (Number.isNaN(date.getTime()) || localInputValue(date) !== value) return null;
  const first = date.getTime() / 1000;
  // Where clocks go back, an hour's times exist twice: the later one counts once the first is over.
  const again = [first + 1800, first + 3600].filter((seconds) => localInputValue(new Date(seconds * 1000)) === value);
  const canBeChosen = (seconds: number) => {
    const ahead = seconds - Math.floor(now / 1000);
    return ahead >= SCHEDULE_MIN_SECONDS && ahead <= SCHEDULE_MAX_DAYS * 86_400;
  };
  return [first, ...again].find(canBeChosen) ?? null;
}

import type { Seconds } from '../state';

const HOUR = 3600;
const DAY = 24 * HOUR;

/** The demo is always made as if it were this evening, so that the result doesn't depend on the hour or the time zone. */
export const SEALED_AT: Seconds = Date.UTC(2025, 5, 13, 18) / 1000;

/** The length of the demo's last working day, which ends at `SEALED_AT`. */
const TODAY = 8 * HOUR;
/** The night before that day has no messages. It can be shortened by this much without changing the order of messages. */
const NIGHT = 11 * HOUR;

/** Whether a time is in that night. Messages there could end up in another order. */
export const isInNight = (time: Seconds): boolean => time < SEALED_AT - TODAY && time > SEALED_AT - TODAY - NIGHT;

/**
 * Returns a function that shifts the demo's times. The last day moves up to `now`, older days move by whole days and keep local office
 * hours.
 */
export function untilNow(now: Seconds): (time: Seconds) => Seconds {
  const passed = now - SEALED_AT;
  const zone = new Date(now * 1000).getTimezoneOffset() * 60;
  const days = Math.floor((passed + NIGHT - zone) / DAY);
  return (time) => time + (time >= SEALED_AT - TODAY ? passed : days * DAY + zone);
}

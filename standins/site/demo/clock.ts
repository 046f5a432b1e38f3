import type { Seconds } from '../state';

const HOUR = 3600;
const DAY = 24 * HOUR;

/** The demo is written for this one evening, so neither the hour nor the zone in which it is sealed leaves a trace. */
export const SEALED_AT: Seconds = Date.UTC(2025, 5, 13, 18) / 1000;

/** The working day that ends then. */
const TODAY = 8 * HOUR;
/** Nobody writes in the night before it, so the night may shrink by this much and everything keeps its order. */
const NIGHT = 11 * HOUR;

/** Whether the time lies in that night, where nothing keeps its order. */
export const isInNight = (time: Seconds): boolean => time < SEALED_AT - TODAY && time > SEALED_AT - TODAY - NIGHT;

/** Moves the demo's times: its last hours up to `now`, the days before by whole days, into the office hours of this zone. */
export function untilNow(now: Seconds): (time: Seconds) => Seconds {
  const passed = now - SEALED_AT;
  const zone = new Date(now * 1000).getTimezoneOffset() * 60;
  const days = Math.floor((passed + NIGHT - zone) / DAY);
  return (time) => time + (time >= SEALED_AT - TODAY ? passed : days * DAY + zone);
}

import { minutes } from '../../core/labels';

/** Formats the duration of a call, such as "62:05". Hours are not shown separately. */
export function talkTime(since: number | null, now: number): string {
  const seconds = since === null ? 0 : Math.max(0, Math.floor((now - since) / 1000));
  return minutes(seconds);
}

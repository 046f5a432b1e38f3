import { minutes } from '../../core/labels';

/** "62:05" since that moment: minutes are not folded into hours. */
export function talkTime(since: number | null, now: number): string {
  const seconds = since === null ? 0 : Math.max(0, Math.floor((now - since) / 1000));
  return minutes(seconds);
}

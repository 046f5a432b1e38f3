export const POLL = {
  threadActive: 4000,
  threadMax: 30_000,
  inbox: 20_000,
  inboxMax: 120_000,
  background: 60_000,
  backgroundMax: 300_000,
  pushThread: 15_000,
  pushInboxDown: 60_000,
  failureMax: 600_000,
} as const;

export interface IgPollInput {
  target: 'inbox' | 'thread';
  /** "push": the site announces changes. */
  mode: 'push' | 'poll';
  foreground: boolean;
  realtimeUp: boolean;
  idleMs: number;
  /** The number of failed requests since the target's last success. */
  failures: number;
  blockedUntil: number | null;
  now: number;
}

const MINUTE_MS = 60_000;
const MOST_DOUBLINGS = 10;

export const idleScaled = (base: number, most: number, idleMs: number): number =>
  Math.min(most, base * 2 ** Math.floor(Math.max(0, idleMs) / MINUTE_MS));

/** Varies a delay at random: windows that were opened at the same moment would otherwise send their requests together. */
export const jittered = (delay: number, random: () => number): number =>
  Math.round(delay * (0.85 + 0.3 * Math.min(1, Math.max(0, random()))));

function baseDelay({ target, mode, foreground, realtimeUp, idleMs, failures }: IgPollInput): number | null {
  if (mode === 'push') {
    if (target === 'inbox' && !realtimeUp) return POLL.pushInboxDown;
    // A change is announced only once, so a failed refresh must be retried without another event.
    if (target === 'inbox') return failures === 0 ? null : POLL.pushThread;
    return foreground ? POLL.pushThread : null;
  }
  if (!foreground) return target === 'inbox' ? idleScaled(POLL.background, POLL.backgroundMax, idleMs) : null;
  return target === 'inbox' ? idleScaled(POLL.inbox, POLL.inboxMax, idleMs) : idleScaled(POLL.threadActive, POLL.threadMax, idleMs);
}

/** Returns the milliseconds until a target is requested again, or null for no polling. */
export function pollDelay(input: IgPollInput): number | null {
  const { blockedUntil, now, failures } = input;
  if (blockedUntil !== null && blockedUntil > now) return blockedUntil - now;
  const base = baseDelay(input);
  return base === null || failures === 0 ? base : Math.min(POLL.failureMax, base * 2 ** Math.min(failures, MOST_DOUBLINGS));
}

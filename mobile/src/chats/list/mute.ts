import { formatTime } from '../../core/labels';
import { t } from '../../i18n';
import type { ConversationRow } from '../messages/records';

/** The offered mute durations, in seconds. */
export const MUTE_CHOICES = [3600, 28_800, 86_400, 604_800] as const;

/** A mute that lasts longer than this (366 days) counts as muted forever. */
const FOREVER_S = 31_622_400;

const present = () => Date.now() / 1000;

export const mutedNow = (mutedUntil: number | null | undefined, now = present()): boolean =>
  typeof mutedUntil === 'number' && mutedUntil > now;

export const mutedForever = (mutedUntil: number | null | undefined, now = present()): boolean =>
  mutedNow(mutedUntil, now) && mutedUntil! - now > FOREVER_S;

type UnreadRow = Pick<ConversationRow, 'unread' | 'unread_quiet' | 'muted_until'>;

/** The number of unread messages that were sent with sound. */
export const audibleUnread = (row: Pick<UnreadRow, 'unread' | 'unread_quiet'>): number => Math.max(0, row.unread - (row.unread_quiet ?? 0));

/** The number of unread messages in team chats, for the app's badge. */
export const unreadTotal = (rows: readonly UnreadRow[], now = present()): number =>
  rows.reduce((sum, row) => (mutedNow(row.muted_until, now) ? sum : sum + audibleUnread(row)), 0);

export const titleUnread = unreadTotal;

export type MuteRequest = { muted: boolean } | { mute_seconds: number };

/** Returns the request for a choice in the mute menu, or null if the choice changes nothing. */
export function muteRequest(choice: string): MuteRequest | null {
  if (choice === '') return { muted: false };
  if (choice === 'forever') return { muted: true };
  const seconds = MUTE_CHOICES.find((offered) => String(offered) === choice);
  return seconds === undefined ? null : { mute_seconds: seconds };
}

export interface MuteChoice {
  value: string;
  title: string;
  current: boolean;
}

const DURATIONS = { 3600: 'mute_1h', 28_800: 'mute_8h', 86_400: 'mute_1d', 604_800: 'mute_1w' } as const;

/** Describes the current mute setting. */
export function muteState(mutedUntil: number | null, now = present()): string {
  if (!mutedNow(mutedUntil, now)) return t('mute_off');
  return mutedForever(mutedUntil, now) ? t('muted_forever') : t('muted_until', { time: formatTime(mutedUntil!) });
}

/** The entries of a mute menu. */
export function muteChoices(mutedUntil: number | null, now = present()): MuteChoice[] {
  const forever = mutedForever(mutedUntil, now);
  const limited = mutedNow(mutedUntil, now) && !forever;
  return [
    { value: '', title: t('mute_off'), current: !limited && !forever },
    ...(limited ? [{ value: 'keep', title: muteState(mutedUntil, now), current: true }] : []),
    ...MUTE_CHOICES.map((seconds) => ({ value: String(seconds), title: t(DURATIONS[seconds]), current: false })),
    { value: 'forever', title: t('mute_forever'), current: forever },
  ];
}

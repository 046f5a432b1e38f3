import type { SecretCard } from '../messages/records';

export type SecretStateKey =
  | 'opened_at'
  | 'not_opened'
  | 'state_expired'
  | 'state_locked'
  | 'state_lost'
  | 'state_disabled'
  | 'state_deleted_me'
  | 'state_deleted';

/** Returns the key of the text that describes a secret's state. `at` is the time in the text `opened_at`. */
export function secretState(card: SecretCard): { key: SecretStateKey; at?: number } {
  const { state, first_opened_at: at, end_reason, ended_by } = card;
  if (state === 'active') return at === null ? { key: 'not_opened' } : { key: 'opened_at', at };
  if (state === 'expired') return { key: 'state_expired' };
  if (state === 'locked') return { key: 'state_locked' };
  if (end_reason === 'recipient_key_reset') return { key: 'state_lost' };
  if (end_reason === 'account_disabled') return { key: 'state_disabled' };
  return { key: ended_by === 'me' ? 'state_deleted_me' : 'state_deleted' };
}

export function secretSummary(row: { secret: SecretCard | null; recipients: readonly { opened: boolean }[] }) {
  const { secret: card, recipients } = row;
  const active = card?.state === 'active';
  return {
    card,
    state: card && secretState(card),
    opened: recipients.filter(({ opened }) => opened).length,
    total: recipients.length,
    canOpen: active && card.openable,
    canEnd: active,
  };
}

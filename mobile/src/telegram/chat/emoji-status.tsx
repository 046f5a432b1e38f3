import type { td, TgAccount } from '../../tg-core';
import { useTimedValue } from '../../ui/use-timed-value';
import { CustomEmoji } from '../content/custom-emoji';

/** Returns the emoji of a status, or null if the status has expired or has no emoji. */
export function statusEmoji(status: td.emojiStatus | null | undefined, now = Date.now() / 1000): string | null {
  if (!status || (status.expiration_date !== 0 && status.expiration_date <= now)) return null;
  const { type } = status;
  if (type['@type'] === 'emojiStatusTypeCustomEmoji') return type.custom_emoji_id;
  return type['@type'] === 'emojiStatusTypeUpgradedGift' ? type.model_custom_emoji_id : null;
}

/** The emoji that people put behind their name. */
export function EmojiStatus({ account, status }: { account: TgAccount; status: td.emojiStatus | null }) {
  const id = useTimedValue(() => statusEmoji(status));
  return id !== null && <CustomEmoji account={account} id={id} fallback="⭐" size={16} />;
}

import type { td, TdClient, TgAccount } from '../../tg-core';
import type { Navigation } from '../../ui/stack';
import { whileOpeningChat, watchUser } from '../../ui/user-here';

const MAX_QUICK = 6;

/** A paid reaction costs Telegram Stars, which only Telegram's own apps sell. */
export class PaidReactionError extends Error {
  override readonly name = 'PaidReactionError';

  constructor() {
    super('Paid reactions need Telegram Stars, which this app does not offer');
  }
}

const sameType = (one: td.ReactionType, other: td.ReactionType): boolean => JSON.stringify(one) === JSON.stringify(other);

export function reactionSign(type: td.ReactionType): string {
  if (type['@type'] === 'reactionTypeEmoji') return type.emoji;
  return type['@type'] === 'reactionTypePaid' ? '★' : '◆';
}

/** Adds the user's reaction, or takes it back. */
export async function toggleReaction(client: TdClient, message: td.message, type: td.ReactionType): Promise<void> {
  if (type['@type'] === 'reactionTypePaid') throw new PaidReactionError();
  const { chat_id, id: message_id, interaction_info } = message;
  const chosen = interaction_info?.reactions?.reactions.some((one) => one.is_chosen && sameType(one.type, type));
  const reaction = { chat_id, message_id, reaction_type: type };
  if (chosen) await client.invoke({ '@type': 'removeMessageReaction', ...reaction });
  else await client.invoke({ '@type': 'addMessageReaction', ...reaction, is_big: false, update_recent_reactions: true });
}

/** Returns the reactions to offer first, or none if they can't be loaded. */
export async function quickReactions(client: TdClient, message: td.message, premium = false): Promise<td.ReactionType[]> {
  const { chat_id, id: message_id } = message;
  const request = { '@type': 'getMessageAvailableReactions', chat_id, message_id, row_size: MAX_QUICK } as const;
  const top = await client.invoke(request).then(
    ({ top_reactions }) => top_reactions,
    () => [],
  );
  return top
    .filter(({ needs_premium }) => premium || !needs_premium)
    .map(({ type }) => type)
    .filter((type) => type['@type'] !== 'reactionTypePaid')
    .slice(0, MAX_QUICK);
}

/** Opens the comments on a channel's post. They are a thread in another chat. */
export async function openComments({ client, key }: TgAccount, { chat_id, id }: td.message, navigation: Navigation): Promise<void> {
  const isHere = watchUser();
  const { chat_id: chat, message_thread_id: thread } = await whileOpeningChat(
    client.invoke({ '@type': 'getMessageThread', chat_id, message_id: id }),
  );
  if (isHere()) navigation.push('TgChat', { account: key, chat, thread });
}

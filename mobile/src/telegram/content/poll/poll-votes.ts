import type { td, TdClient } from '../../../tg-core';

type Place = Pick<td.message, 'chat_id' | 'id'>;

/** Votes for these options. An empty list retracts the vote. */
export async function vote(client: TdClient, { chat_id, id }: Place, option_ids: readonly number[]): Promise<void> {
  await client.invoke({ '@type': 'setPollAnswer', chat_id, message_id: id, option_ids: [...option_ids] });
}

export const retract = (client: TdClient, place: Place): Promise<void> => vote(client, place, []);

export async function stopPoll(client: TdClient, { chat_id, id }: Place): Promise<void> {
  await client.invoke({ '@type': 'stopPoll', chat_id, message_id: id });
}

export interface PollView {
  voted: boolean;
  canVote: boolean;
  /** Whether each option shows its percentage. */
  results: boolean;
  correct: readonly number[];
}

export function pollView({ options, is_closed, can_see_results, type }: td.poll): PollView {
  // A vote that is still being sent counts, too.
  const voted = options.some((option) => option.is_chosen || option.is_being_chosen);
  const results = voted || is_closed;
  return {
    voted,
    canVote: !voted && !is_closed,
    results: results || can_see_results,
    correct: results && type['@type'] === 'pollTypeQuiz' ? type.correct_option_ids : [],
  };
}

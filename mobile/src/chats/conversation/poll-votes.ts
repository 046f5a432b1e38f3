import type { PollPayload } from '../../crypto';
import type { Conversation } from './conversation';
import { nextVote, NO_VOTES, type Tally, tallyPoll } from './polls';
import type { MessageRow } from '../messages/records';
import type { SiteApi } from '../site-api';

export interface PollView {
  rows: readonly (Tally & { text: string })[];
  /** Whether the user may see the results. */
  shown: boolean;
  closed: boolean;
  voters: number;
  canClose: boolean;
}

type PollMessage = Pick<MessageRow, 'id' | 'sender_id' | 'poll'>;

/** A poll as one user sees it. */
export function pollView(message: PollMessage, poll: PollPayload, me: number): PollView {
  const state = message.poll ?? NO_VOTES;
  const tally = tallyPoll(poll.options.length, state, poll.multiple);
  return {
    rows: poll.options.map((text, option) => ({ text, ...tally[option]! })),
    shown: state.mine.length > 0 || state.closed,
    closed: state.closed,
    voters: state.voters,
    canClose: message.sender_id === me && !state.closed,
  };
}

const underWay = new Set<string>();

const pathOf = (conversation: Conversation, { id }: PollMessage) => `${conversation.base()}/messages/${encodeURIComponent(id)}`;

/** Votes for an option, or takes the vote back. Further clicks are ignored until the request has ended. */
export async function vote(
  api: SiteApi,
  conversation: Conversation,
  message: PollMessage,
  poll: PollPayload,
  option: number,
): Promise<void> {
  const state = message.poll ?? NO_VOTES;
  const key = `${conversation.id}/${message.id}`;
  if (state.closed || underWay.has(key)) return;
  underWay.add(key);
  try {
    await api.post(`${pathOf(conversation, message)}/vote`, { options: nextVote(state.mine, option, poll.multiple) });
    await conversation.readAfterChange(() => conversation.refreshFrom(message.id));
  } finally {
    underWay.delete(key);
  }
}

export async function closePoll(api: SiteApi, conversation: Conversation, message: PollMessage): Promise<void> {
  await api.post(`${pathOf(conversation, message)}/close-poll`);
  await conversation.readAfterChange(() => conversation.refreshFrom(message.id));
}

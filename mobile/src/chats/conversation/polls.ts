import { POLL_MAX, POLL_MIN, type PollPayload, validPoll } from '../../crypto';
import type { PollState } from '../messages/records';

export { POLL_MAX, POLL_MIN, validPoll };

/** The state of a poll that nobody has voted in. */
export const NO_VOTES: PollState = { counts: {}, voters: 0, mine: [], closed: false };

/** Returns the payload of a new poll, or null if the poll isn't valid. */
export function buildPoll(question: string, options: readonly string[], multiple: boolean): PollPayload | null {
  const filled = options.map((option) => option.trim()).filter((option) => option !== '');
  const poll: PollPayload = { t: 'poll', question: question.trim(), options: filled, multiple };
  const different = new Set(filled.map((option) => option.toLowerCase()));
  return validPoll(poll) && different.size === filled.length ? poll : null;
}

export interface Tally {
  count: number;
  percent: number;
  mine: boolean;
}

function votes(value: unknown): number {
  const count = Number(value ?? 0);
  return count > 0 ? count : 0;
}

/** Returns the votes and the percentage of each option. In a single-choice poll the percentages add up to 100. */
export function tallyPoll(optionCount: number, state: PollState, multiple: boolean): Tally[] {
  const counts = Array.from({ length: optionCount }, (_, option) => votes(state.counts[option]));
  const total = multiple ? state.voters : counts.reduce((sum, count) => sum + count, 0);
  const exact = counts.map((count) => (total > 0 ? (count / total) * 100 : 0));
  const percents = exact.map(multiple ? Math.round : Math.floor);
  if (!multiple && total > 0) {
    const missing = 100 - percents.reduce((sum, percent) => sum + percent, 0);
    const rest = (option: number) => exact[option]! - percents[option]!;
    const byRest = [...percents.keys()].sort((a, b) => rest(b) - rest(a) || a - b);
    for (const option of byRest.slice(0, missing)) percents[option]!++;
  }
  return counts.map((count, option) => ({ count, percent: percents[option]!, mine: state.mine.includes(option) }));
}

/** Returns the user's votes after a click on an option. */
export function nextVote(current: readonly number[], option: number, multiple: boolean): number[] {
  const chosen = current.includes(option);
  if (!multiple) return chosen ? [] : [option];
  return chosen ? current.filter((other) => other !== option) : [...current, option].sort((a, b) => a - b);
}

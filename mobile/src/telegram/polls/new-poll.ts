import type { td } from '../../tg-core';

/** A poll that is being created. Empty options are ignored. */
export interface NewPoll {
  question: string;
  options: readonly string[];
  anonymous: boolean;
  multiple: boolean;
  /** `correct` is an index in `options`. */
  quiz: { correct: number; explanation: string } | null;
}

export const MAX_OPTIONS = 12;
const MAX_QUESTION = 255;
const MAX_OPTION = 100;
const MAX_EXPLANATION = 200;

export type PollProblem = 'question' | 'options' | 'option_length' | 'explanation' | 'quiz';

const formatted = (text: string): td.formattedText => ({ '@type': 'formattedText', text: text.trim(), entities: [] });

/** Returns the options that aren't empty, and the index of the correct one among them: -1 if that one is empty. */
function kept({ options, quiz }: NewPoll): { texts: string[]; correct: number } {
  const filled = options.map((text, at) => ({ text: text.trim(), at })).filter(({ text }) => text !== '');
  return { texts: filled.map(({ text }) => text), correct: filled.findIndex(({ at }) => at === quiz?.correct) };
}

/** Returns the reason why Telegram would refuse the poll, or null. */
export function pollProblem(poll: NewPoll): PollProblem | null {
  const { texts, correct } = kept(poll);
  const question = poll.question.trim();
  if (question === '' || question.length > MAX_QUESTION) return 'question';
  if (texts.length < 2 || texts.length > MAX_OPTIONS) return 'options';
  if (texts.some((text) => text.length > MAX_OPTION)) return 'option_length';
  if (poll.quiz && poll.quiz.explanation.trim().length > MAX_EXPLANATION) return 'explanation';
  return poll.quiz && (poll.multiple || correct < 0) ? 'quiz' : null;
}

export function pollContent(poll: NewPoll): td.inputMessagePoll {
  const { question, anonymous, multiple, quiz } = poll;
  const { texts, correct } = kept(poll);
  return {
    '@type': 'inputMessagePoll',
    question: formatted(question),
    options: texts.map((text) => ({ '@type': 'inputPollOption', text: formatted(text) })),
    is_anonymous: anonymous,
    allows_multiple_answers: multiple && !quiz,
    // Lets people change their vote, which is impossible in a quiz.
    allows_revoting: !quiz,
    type: quiz
      ? { '@type': 'inputPollTypeQuiz', correct_option_ids: [correct], explanation: formatted(quiz.explanation) }
      : { '@type': 'inputPollTypeRegular', allow_adding_options: false },
    open_period: 0,
  };
}

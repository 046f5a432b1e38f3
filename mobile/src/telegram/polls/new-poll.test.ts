import { expect, test } from 'vitest';
import { type NewPoll, pollContent, pollProblem } from './new-poll';

const poll = (change: Partial<NewPoll> = {}): NewPoll => ({
  question: 'Tea?',
  options: ['Yes', '', 'No'],
  anonymous: true,
  multiple: false,
  quiz: null,
  ...change,
});
const quiz = (correct: number, explanation = '') => ({ quiz: { correct, explanation } });

test('a poll that Telegram would refuse is not sent', () => {
  const cases: [Partial<NewPoll>, ReturnType<typeof pollProblem>][] = [
    [{}, null],
    [{ question: '  ' }, 'question'],
    [{ question: 'x'.repeat(255) }, null],
    [{ question: 'x'.repeat(256) }, 'question'],
    [{ options: ['Yes', ' '] }, 'options'],
    [{ options: Array<string>(13).fill('x') }, 'options'],
    [{ options: ['x'.repeat(101), 'No'] }, 'option_length'],
    [quiz(1), 'quiz'],
    [{ ...quiz(0), multiple: true }, 'quiz'],
    [{ ...quiz(0, 'x'.repeat(201)), multiple: true }, 'explanation'],
  ];
  for (const [change, problem] of cases) expect(pollProblem(poll(change)), JSON.stringify(change).slice(0, 60)).toBe(problem);
});

test('empty options are left out, the correct answer stays the same, and votes in a quiz are final', () => {
  expect(pollContent(poll(quiz(2)))).toMatchObject({
    options: [{ text: { text: 'Yes' } }, { text: { text: 'No' } }],
    type: { correct_option_ids: [1] },
    allows_revoting: false,
  });
  expect(pollContent(poll({ multiple: true }))).toMatchObject({ allows_multiple_answers: true, allows_revoting: true });
});

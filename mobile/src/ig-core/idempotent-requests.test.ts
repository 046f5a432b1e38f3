import { expect, test } from 'vitest';
import { IgNetworkError, IgRateLimitError } from './errors';
import { IdempotentRequests } from './idempotent-requests';

test('a request with an unknown outcome is checked before each retry, and starts over once it can no longer succeed', async () => {
  const requests = new IdempotentRequests();
  const log: string[] = [];
  let outcome: 'done' | 'not yet' | 'never' = 'not yet';
  let failure: Error | null = new IgNetworkError();
  const send = () =>
    requests
      .once({
        name: 'reply',
        begin: () => log.push('begin'),
        look: async (trace) => (log.push(`look from ${trace}`), outcome),
        act: async () => {
          log.push('act');
          if (failure) throw failure;
        },
      })
      .then(
        () => 'done',
        ({ name }: Error) => name,
      );
  const tried = async () => [await send(), log.splice(0), requests.has('reply')];

  expect(await tried()).toEqual(['IgNetworkError', ['begin', 'act', 'look from 1'], true]);
  failure = new IgRateLimitError(1);
  expect(await tried()).toEqual(['IgRateLimitError', ['look from 1', 'act'], true]);
  outcome = 'done';
  expect(await tried()).toEqual(['done', ['look from 1'], false]);
  // After a success the same name stands for a new request. Two calls at the same time send it once.
  failure = null;
  expect([await Promise.all([send(), send()]), log.splice(0)]).toEqual([
    ['done', 'done'],
    ['begin', 'act'],
  ]);

  outcome = 'never';
  failure = new IgNetworkError();
  expect(await tried()).toEqual(['IgNetworkError', ['begin', 'act', 'look from 1'], true]);
  failure = null;
  expect(await tried()).toEqual(['done', ['look from 1', 'begin', 'act'], false]);
});

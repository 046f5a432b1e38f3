/*
 * Signs in and follows the page's workers: exactly one starts, and none is left once it has
 * closed.
 */
import { expect, test } from 'vitest';
import { startApp } from './app';
import { signIn, siteWithOlena } from './sign-in-steps';

test('a key is derived in a worker, which ends afterwards and frees its memory', async () => {
  await using site = await siteWithOlena();
  await using app = await startApp({ site });
  const ended: Promise<unknown>[] = [];
  // Listens before signing in, or the worker could start and close unnoticed.
  app.page.on('worker', (worker) => ended.push(new Promise((done) => worker.once('close', done))));
  await signIn(app.page, site);
  expect(ended).toHaveLength(1);
  await Promise.all(ended);
  expect(app.page.workers()).toEqual([]);
});

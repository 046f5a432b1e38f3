import { expect, test } from 'vitest';
import { createQuitPasses } from './quit';

/** A runtime that announces each quit request and ends when nobody holds it back. */
function runtime({ worker = false, installing = false, failing = false } = {}) {
  const log: string[] = [];
  const settle: (() => void)[] = [];
  const step = (name: string) =>
    new Promise<void>((resolve, reject) => {
      log.push(name);
      settle.push(() => (failing ? reject(new Error(name)) : resolve()));
    });
  const quit = () => {
    let held = false;
    pass({ preventDefault: () => (held = true) });
    log.push(held ? 'held' : 'ended');
  };
  const pass = createQuitPasses({
    isInstallingUpdate: () => installing,
    postsSent: () => step('send'),
    clearOpened: () => step('empty'),
    running: () => worker,
    stopWorker: async () => {
      await step('stop');
    },
    quit,
  });
  const finish = async () => {
    settle.shift()!();
    await new Promise(setImmediate);
  };
  return { log, quit, finish, stopped: () => (worker = false) };
}

test('what was written goes first, then the decrypted files, then the worker, then what came meanwhile, then the app', async () => {
  for (const failing of [false, true]) {
    const app = runtime({ worker: true, failing });
    app.quit();
    await app.finish();
    await app.finish();
    app.stopped();
    await app.finish();
    await app.finish();
    expect(app.log).toEqual(['send', 'held', 'empty', 'stop', 'held', 'empty', 'ended']);
  }
});

test('asking twice does not skip the wipe', async () => {
  const app = runtime();
  app.quit();
  app.quit();
  expect(app.log).toEqual(['send', 'held', 'held']);
  await app.finish();
  await app.finish();
  expect(app.log.slice(3)).toEqual(['empty', 'ended']);
});

test('an installer is never kept waiting', () => {
  const app = runtime({ installing: true, worker: true });
  app.quit();
  expect(app.log).toEqual(['ended']);
});

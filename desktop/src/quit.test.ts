import { expect, test } from 'vitest';
import { createQuit } from './quit';

/** A fake Electron app. Each request to quit is logged as "held" if it was prevented, otherwise as "ended". */
function runtime({ installing = false, failing = false } = {}) {
  const log: string[] = [];
  const settle: (() => void)[] = [];
  let worker = true;
  const step = (name: string) => () =>
    new Promise<void>((resolve, reject) => {
      log.push(name);
      settle.push(() => (failing ? reject(new Error(name)) : resolve()));
    });
  const quit = () => {
    let held = false;
    pass({ preventDefault: () => (held = true) });
    log.push(held ? 'held' : 'ended');
  };
  const {
    beforeQuit: pass,
    leave,
    isUnderWay,
  } = createQuit({
    steps: [step('stop'), step('empty')],
    isInstallingUpdate: () => installing,
    running: () => worker,
    quit,
  });
  const finish = async () => {
    settle.shift()!();
    await new Promise(setImmediate);
  };
  return { log, quit, leave, isUnderWay, finish, worker: (runs: boolean) => (worker = runs) };
}

test('the app quits after all steps, even if one fails', async () => {
  for (const failing of [false, true]) {
    const app = runtime({ failing });
    expect(app.isUnderWay()).toBe(false);
    app.quit();
    expect(app.isUnderWay()).toBe(true);
    await app.finish();
    app.worker(false);
    // A second request skips no step.
    app.quit();
    await app.finish();
    expect(app.log).toEqual(['stop', 'held', 'empty', 'held', 'ended']);
  }
});

test('a worker that is started during the quit is stopped too', async () => {
  const app = runtime();
  app.quit();
  await app.finish();
  await app.finish();
  expect(app.log).toEqual(['stop', 'held', 'empty', 'stop', 'held']);
});

test('an update runs the same steps, and its installer is never held back', async () => {
  const app = runtime({ installing: true });
  const left = app.leave();
  await app.finish();
  await app.finish();
  await left;
  app.quit();
  expect(app.log).toEqual(['stop', 'empty', 'ended']);
});

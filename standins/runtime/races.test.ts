import { afterAll, beforeAll, test } from 'vitest';
import { prepare } from './fixtures/run';
import type { Run } from './fixtures/run';

let standin: Awaited<ReturnType<typeof prepare>>;
beforeAll(async () => {
  standin = await prepare('races', {
    'up.example': (_request, answer) => answer.end('ok'),
    'drops.example': (_request, answer) => {
      answer.writeHead(200, { 'content-length': 1_000_000, 'access-control-allow-origin': '*' });
      answer.write('x'.repeat(5000));
      setTimeout(() => answer.destroy(), 50);
    },
  });
});
afterAll(() => standin.close());

const cases: [what: string, name: string[], said: string][] = [
  ['messages sent while a page starts reach it', ['early'], 'first,second'],
  ['messages sent during a reload reach the new page', ['reload'], 'load 1,load 2'],
  ['the bridge works after going back', ['back'], 'app://tessarine/other bridge\napp://tessarine/ bridge'],
  [
    'large buffers arrive in order and as they were at the call',
    ['large'],
    'large,small large,small ArrayBuffer,Uint8Array true 1,2,3 true',
  ],
  ['large buffers sent just before a reload arrive', ['largeLastWords'], '7'],
  ['a port keeps the order of its messages while it is transferred', ['order'], 'a,b,c'],
  ['the last message of a port comes before its close event', ['closeOrder'], 'last,close'],
  ['messages to a worker wait until it listens', ['lateListener'], 'a,b,c'],
  ['the last messages of a worker come before its exit event', ['lastWords'], '1000 of 1000 before its end'],
  ['a worker that runs out of memory has an error event before its exit event', ['fullWorker'], 'FatalError'],
  ['messages to a dead worker do no harm', ['deadWorker'], 'the shell lives'],
  ['the shell can send requests before there is a window', ['fetchFirst'], '200'],
  ['a site that is offline fails only the request', ['siteDown'], 'Failed to fetch\nnet::ERR_CONNECTION_REFUSED'],
  ['a response that is cut off fails', ['siteDrops'], '200 cut off\n200 cut off'],
  ['quits before the browser runs', ['quitAtStart', '0'], 'quits'],
  ['quits while the browser starts', ['quitAtStart', '150'], 'quits'],
  ['quits while the page loads', ['quitAtStart', '350'], 'quits'],
  ['quits with an alert open', ['alert'], 'quits'],
  ['a busy worker ends with the app', ['busyWorker'], 'quits'],
];
test.concurrent.for(cases)('%s', async ([, name, said], { expect }) => {
  const { output, end } = standin.run(...name);
  expect({ ...(await end), said: output() }).toEqual({ code: 0, left: 0, said });
});

const ends: [what: string, end: (run: Run) => void, code: number | string][] = [
  ['the browser is killed', ({ pids }) => process.kill(pids[1]!, 'SIGKILL'), 1],
  ['the shell is killed', ({ process: child }) => child.kill('SIGKILL'), 'SIGKILL'],
  ['the test process ends', ({ process: child }) => child.disconnect(), 0],
];
test.concurrent.for(ends)('no process keeps running when %s', async ([, act, code], { expect }) => {
  const started = standin.run('stay');
  await expect.poll(started.output).toBe('stays');
  act(started);
  expect(await started.end).toEqual({ code, left: 0 });
});

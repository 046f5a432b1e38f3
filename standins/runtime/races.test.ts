import { fork } from 'node:child_process';
import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import os from 'node:os';
import path from 'node:path';
import { rolldown } from 'rolldown';
import { afterAll, beforeAll, test } from 'vitest';
// @ts-expect-error A build script without types.
import { standinBuilds } from '../../rolldown.config.js';
import type { Report } from './desk';
import { SETTINGS } from './settings';

// The stand-in as it stands now, whatever was built before.
const built = path.resolve('.cache/races');
const shell = path.resolve('standins/runtime/fixtures/shell.cjs');
const home = mkdtempSync(path.join(os.tmpdir(), 'races-'));
const sites: Record<string, number> = { 'down.example:443': 9 };

async function site(name: string, answer: RequestListener): Promise<void> {
  const server = createServer(answer).listen(0, '127.0.0.1').unref();
  await once(server, 'listening');
  sites[`${name}:443`] = (server.address() as AddressInfo).port;
}

beforeAll(async () => {
  const { output, ...input } = standinBuilds[0];
  const bundle = await rolldown(input as object);
  await bundle.write({ ...(output as object), dir: built });
  await bundle.close();
  await site('up.example', (_request, answer) => answer.end('ok'));
  await site('drops.example', (_request, answer) => {
    answer.writeHead(200, { 'content-length': 1_000_000, 'access-control-allow-origin': '*' });
    answer.write('x'.repeat(5000));
    setTimeout(() => answer.destroy(), 50);
  });
});
afterAll(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));

const alive = (pid: number): boolean => {
  try {
    process.kill(pid, 0);
    return !/^State:\s*Z/m.test(readFileSync(`/proc/${pid}/status`, 'utf8'));
  } catch {
    return false;
  }
};

interface Run {
  process: ChildProcess;
  output: () => string;
  /** How it ended, and which of its processes did not. */
  end: Promise<{ code: number | string; left: number }>;
  pids: number[];
}

function run(name: string, ...args: string[]): Run {
  const settings = JSON.stringify({ home: mkdtempSync(path.join(home, name)), sites });
  const execArgv = ['-r', path.join(built, 'runtime.cjs')];
  const child = fork(shell, [name, ...args], { execArgv, silent: true, env: { ...process.env, [SETTINGS]: settings } });
  const pids = [child.pid!];
  let output = '';
  for (const stream of [child.stdout, child.stderr]) stream!.on('data', (text) => (output += String(text)));
  child.on('message', (report: Report) => {
    if (report.type === 'process') pids.push(report.pid);
  });
  const end = (async () => {
    const late = setTimeout(() => child.kill('SIGKILL'), 15_000);
    const [code, signal] = (await once(child, 'exit')) as [number | null, string | null];
    clearTimeout(late);
    if (!child.stdout!.readableEnded) await once(child.stdout!, 'end');
    for (const until = Date.now() + 3000; pids.some(alive) && Date.now() < until;) await new Promise((done) => setTimeout(done, 20));
    const left = pids.filter(alive);
    for (const pid of left) process.kill(pid, 'SIGKILL');
    return { code: signal ?? code ?? '', left: left.length };
  })();
  return { process: child, output: () => output.trim(), end, pids };
}

const cases: [what: string, name: string[], said: string][] = [
  ['messages sent while a page starts reach it', ['early'], 'first,second'],
  ['messages sent over a reload reach the new page', ['reload'], 'load 1,load 2'],
  ['the bridge works after going back', ['back'], 'app://tessarine/other bridge\napp://tessarine/ bridge'],
  ['a port keeps its order while it is handed over', ['order'], 'a,b,c'],
  ['the last message comes before the close', ['closeOrder'], 'last,close'],
  ['what a worker is sent waits until it listens', ['lateListener'], 'a,b,c'],
  ['the last words of a worker come before its end', ['lastWords'], '100 of 100 before its end'],
  ['messages to a dead worker do no harm', ['deadWorker'], 'the shell lives'],
  ['the shell has the web before any window', ['fetchFirst'], '200'],
  ['a site that is down fails the request alone', ['siteDown'], 'Failed to fetch\nnet::ERR_CONNECTION_REFUSED'],
  ['a site that drops an answer fails it', ['siteDrops'], '200 cut off\n200 cut off'],
  ['quits before the browser runs', ['quitAtStart', '0'], 'quits'],
  ['quits while the browser starts', ['quitAtStart', '150'], 'quits'],
  ['quits while the page loads', ['quitAtStart', '350'], 'quits'],
  ['quits with an alert open', ['alert'], 'quits'],
  ['a busy worker ends with the app', ['busyWorker'], 'quits'],
];
test.concurrent.for(cases)('%s', { timeout: 20_000 }, async ([, name, said], { expect }) => {
  const { output, end } = run(...(name as [string]));
  expect({ ...(await end), said: output() }).toEqual({ code: 0, left: 0, said });
});

const ends: [what: string, end: (run: Run) => void, code: number | string][] = [
  ['the browser is killed', ({ pids }) => process.kill(pids[1]!, 'SIGKILL'), 1],
  ['the shell is killed', ({ process: child }) => child.kill('SIGKILL'), 'SIGKILL'],
  ['the test is gone', ({ process: child }) => child.disconnect(), 0],
];
test.concurrent.for(ends)('nothing stays behind when %s', { timeout: 20_000 }, async ([, act, code], { expect }) => {
  const started = run('stay');
  await expect.poll(started.output, { timeout: 10_000 }).toBe('stays');
  act(started);
  expect(await started.end).toEqual({ code, left: 0 });
});

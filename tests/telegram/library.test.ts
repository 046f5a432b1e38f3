import { mkdirSync, readdirSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { hindrance, RealWorker } from './real-library';
import type { Json } from './real-library';

const why = hindrance();
if (why) console.warn(`Skipped, since ${why}: the worker with the real Telegram library.`);
const real = test.skipIf(why);

const PHONE = 'authorizationStateWaitPhoneNumber';

real('TDLib opens an account folder only with its key, and releases it for the next page', async () => {
  await using worker = new RealWorker();
  const page = worker.page();
  const id = await page.create();
  expect(await page.ask(id, worker.parameters('a'))).toMatchObject({ '@type': 'ok' });
  await page.reach(id, PHONE);
  expect(page.updates).toContainEqual(expect.objectContaining({ name: 'version', value: expect.objectContaining({ value: '1.8.67' }) }));

  const next = worker.page();
  const again = await next.create();
  expect(again).toBe(id + 1);
  // The library answers at once: the old client no longer holds a lock on the folder.
  expect(await next.ask(again, worker.parameters('a', 2))).toMatchObject({ code: 401, message: 'Wrong database encryption key' });
  expect(await next.ask(again, worker.parameters('a'))).toMatchObject({ '@type': 'ok' });
  await next.reach(again, PHONE);
  expect(await next.ask(again, { '@type': 'close' })).toMatchObject({ '@type': 'ok' });
  await next.reach(again, 'authorizationStateClosed');
  expect(await next.ask(again, { '@type': 'getMe' })).toMatchObject({ code: 500, message: 'Client is closed' });
  expect(await worker.quit()).toBe(0);
  expect(worker.output).toBe(['started', 'client closed', 'client closed'].map((line) => `TDLib worker: ${line}\n`).join(''));
});

real('no request can make TDLib read or write outside its folders', async () => {
  await using worker = new RealWorker();
  const outside = path.join(worker.home, 'outside');
  mkdirSync(path.join(outside, 'inner'), { recursive: true });
  symlinkSync(path.join(outside, 'inner'), path.join(worker.dataRoot, 'link'));
  const page = worker.page();
  const fresh = await page.create();
  const opened = await page.create();
  await page.ask(opened, worker.parameters('a'));

  const stray = path.join(outside, 'stray');
  const log = { '@type': 'setLogStream', log_stream: { '@type': 'logStreamFile', path: stray, max_file_size: 1000 } };
  const logText = JSON.stringify(log).slice(1, -1);
  const language = { '@type': 'getLanguagePackString', localization_target: 'android', language_pack_id: 'en', key: 'a' };
  const option = (name: string) => ({ '@type': 'setOption', name, value: { '@type': 'optionValueString', value: stray } });
  const at = (folder: string): Json => ({ ...worker.parameters('b'), database_directory: folder });
  const refused: [number, Json | string, string][] = [
    [opened, log, 'Not allowed'],
    [opened, `{"_":"setLogStream",${logText}}`, 'Not allowed'],
    [opened, `{"__proto__":{${logText}}}`, 'Not allowed'],
    // The numeric id of "setLogStream".
    [opened, `{${logText.replace('"setLogStream"', '-1364199535')}}`, 'Not allowed'],
    [fresh, at(stray), 'Directory not allowed'],
    [fresh, at(`${worker.dataRoot}/link/../stray`), 'Directory not allowed'],
    [opened, { ...language, language_pack_database_path: stray }, 'Directory not allowed'],
    [opened, option('language_pack_database_path'), 'Directory not allowed'],
    [opened, option('language_pack_\rdatabase_path'), 'Directory not allowed'],
    [opened, { '@type': 'preliminaryUploadFile', file: { '@type': 'inputFileLocal', path: '/etc/passwd' } }, 'File not allowed'],
  ];
  for (const [id, request, message] of refused)
    expect(await page.ask(id, request), JSON.stringify(request)).toMatchObject({ code: 403, message });
  expect(await page.execute(log)).toBeNull();
  expect(await page.ask(opened, { '@type': 'getOption', name: 'language_pack_database_path' })).toMatchObject({
    '@type': 'optionValueEmpty',
  });
  expect(readdirSync(outside, { recursive: true })).toEqual(['inner']);
  expect(await worker.quit()).toBe(0);
});

real('quitting while the page still creates clients causes no crash', async () => {
  await using worker = new RealWorker();
  const page = worker.page();
  await page.create();
  const quit = worker.quit();
  for (let n = 0; n < 10; n++) page.post({ t: 'create', n });
  expect([0, 'SIGKILL']).toContain(await quit);
});

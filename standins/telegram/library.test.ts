/*
 * Runs the same tests against the simulated binding and, where it is installed, against the real
 * TDLib, so that both are held to the same answers. `play` starts a client and records its
 * authorization states in `heard`, which the tests compare or wait on. Requests are sent with
 * `ask`, which turns answers and errors alike into short strings. Each library gets a temporary
 * folder, and each test its own folder inside it, so that no database is shared between tests.
 */
import { existsSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import type { TdBareClient, TdBinding } from '../../desktop/src/tdlib/binding';
import { simulated } from './binding';
import { SAMPLES } from './samples';

/**
 * Resolves packages from the `package.json` in the working directory, so the tests depend on where
 * they are started.
 */
const require = createRequire(path.resolve('package.json'));

/** The real TDLib, if npm has installed it. */
function real(): { binding: TdBinding; tdjson: string } | null {
  try {
    const about = require.resolve(
      `@prebuilt-tdlib/${process.platform}-${process.arch}${process.platform === 'linux' ? '-glibc' : ''}/package.json`,
    );
    const name = { darwin: 'libtdjson.dylib', win32: 'tdjson.dll' }[process.platform as string] ?? 'libtdjson.so';
    const tdjson = path.join(path.dirname(about), name);
    // `tdl` is loaded only once the library file is known to exist. If `tdl` itself is missing,
    // the result is null as well.
    return existsSync(tdjson) ? { binding: require('tdl') as TdBinding, tdjson } : null;
  } catch {
    return null;
  }
}

/**
 * Reopening a database takes the same key again, so it is fixed. The test with a wrong key fills
 * its buffer with 8 instead.
 */
const KEY = Buffer.alloc(32, 7).toString('base64');

interface Played {
  client: TdBareClient;
  /** The authorization states and the binding's own "close" event, in order. */
  heard: string[];
  /** Sends a request. Resolves to the type of its answer, or to the code and text of its error. */
  ask(request: object): Promise<string>;
  /**
   * Resolves at once if the state was heard before, so it can't be used to wait for a second
   * occurrence. Fails after 20 seconds.
   */
  comes(state: string): Promise<void>;
  /** Closes the client once its database is open. Closed earlier, the real TDLib would crash the whole process. */
  leave(): Promise<void>;
}

function play(binding: TdBinding): Played {
  const client = binding.createBareClient();
  const heard: string[] = [];
  const hear = (what: string) => void heard.push(what);
  // A Node event emitter throws when an "error" event has no listener.
  client.on('error', () => {});
  client.on('close', () => hear('close'));
  client.on('update', (update) => {
    // Shortens "authorizationStateClosed" to "Closed", the form that `comes` and the tests use.
    if (update._ === 'updateAuthorizationState') hear((update['authorization_state'] as { _: string })._.replace('authorizationState', ''));
  });
  // Gives strings such as "401 Unauthorized", so a refused request resolves and can be compared
  // like an answer.
  const answered = (failure: unknown) => {
    const { code, message } = failure as { code: number; message: string };
    return `${code} ${message}`;
  };
  // Keeps the real TDLib from connecting to Telegram.
  client.invoke({ '@type': 'setNetworkType', type: { '@type': 'networkTypeNone' } }).catch(() => {});
  const comes = (state: string) => expect.poll(() => heard, { timeout: 20_000 }).toContain(state);
  return {
    client,
    heard,
    ask: (request) => client.invoke(request).then(({ _ }) => _, answered),
    comes,
    leave: async () => {
      await comes('WaitPhoneNumber');
      await client.close();
      await comes('Closed');
    },
  };
}

for (const [name, library] of [['simulated', { binding: simulated, tdjson: '' }] as const, ['real', real()] as const])
  // Skipped if the real TDLib isn't installed.
  describe.skipIf(!library)(`the ${name} library`, () => {
    // Vitest also runs the body of a skipped `describe` to collect its tests, so a missing library
    // needs a stand-by here.
    const { binding, tdjson } = library ?? { binding: simulated, tdjson: '' };
    const home = mkdtempSync(path.join(tmpdir(), 'tessarine-library-'));
    // Calls with the same folder open the same database, which the tests on keys and locking use
    // on purpose.
    const parameters = (folder: string, key = KEY) => ({
      '@type': 'setTdlibParameters',
      database_directory: path.join(home, folder, 'db'),
      files_directory: path.join(home, folder, 'files'),
      database_encryption_key: key,
      use_message_database: true,
      api_id: 5,
      api_hash: '0123456789abcdef'.repeat(2),
      system_language_code: 'en',
      device_model: 'PC',
      application_version: '1',
    });
    beforeAll(() => binding.configure({ tdjson, verbosityLevel: 0 }));
    afterAll(() => rmSync(home, { recursive: true, force: true }));

    test('asks for its parameters, then for the phone number, and closes in order', async () => {
      const { client, heard, ask, comes } = play(binding);
      await comes('WaitTdlibParameters');
      expect(await ask({ '@type': 'getMe' })).toBe('400 Initialization parameters are needed: call setTdlibParameters first');
      expect(await ask(parameters('order'))).toBe('ok');
      await comes('WaitPhoneNumber');
      expect(await ask({ '@type': 'loadChats', limit: 10 })).toBe('401 Unauthorized');
      expect(await ask({ '@type': 'noSuchRequest' })).toMatch(/^400 Failed to parse JSON object as TDLib request/);
      await client.close();
      await comes('Closed');
      // The binding's own "close" comes between the two states, so waiting for "Closed" guarantees
      // that the list is complete.
      expect(heard).toEqual(['WaitTdlibParameters', 'WaitPhoneNumber', 'Closing', 'close', 'Closed']);
      expect(client.isClosed()).toBe(true);
      // Calls `invoke` directly, because the error is expected to be thrown at once and not as a
      // rejected promise.
      expect(() => client.invoke({ '@type': 'getMe' })).toThrow();
    });

    test('understands every request that the client sends', async () => {
      const { ask, leave } = play(binding);
      expect(await ask(parameters('understood'))).toBe('ok');
      // Nobody is signed in, so errors are fine as long as the request was understood. The second
      // argument of `expect` names the request when it fails.
      for (const [request] of SAMPLES) expect(await ask(request), request['@type']).not.toMatch(/Failed to parse|Simulation/);
      await leave();
    });

    test('a wrong encryption key changes nothing, and the right one still works', async () => {
      const first = play(binding);
      expect(await first.ask(parameters('key'))).toBe('ok');
      // The first client has to be closed here, or the second would meet a folder that is still in
      // use.
      await first.leave();
      const { heard, ask, leave } = play(binding);
      expect(await ask(parameters('key', Buffer.alloc(32, 8).toString('base64')))).toBe('401 Wrong database encryption key');
      // No further state was heard, so the same client still waits for parameters and can be given
      // the right key.
      expect(heard).toEqual(['WaitTdlibParameters']);
      expect(await ask(parameters('key'))).toBe('ok');
      await leave();
    });

    test('a locked data folder can be opened once its client has closed', async () => {
      const [first, second] = [play(binding), play(binding)];
      expect(await first.ask(parameters('held'))).toBe('ok');
      // Not awaited yet: the answer may come only after the first client has left, so waiting here
      // could block the test.
      const waiting = second.ask(parameters('held'));
      await first.leave();
      expect(await waiting).toBe('ok');
      await second.leave();
    });

    test('destroying an account deletes its data', async () => {
      const { heard, ask, comes } = play(binding);
      expect(await ask(parameters('gone'))).toBe('ok');
      await comes('WaitPhoneNumber');
      expect(await ask({ '@type': 'destroy' })).toBe('ok');
      await comes('Closed');
      // Skips "WaitTdlibParameters" and "WaitPhoneNumber", which came before the request.
      expect(heard.slice(2)).toEqual(['LoggingOut', 'close', 'Closed']);
      // The folders themselves have to remain, as `readdirSync` throws for a missing one. Reading
      // them makes sense only after "Closed".
      for (const folder of ['db', 'files']) expect(readdirSync(path.join(home, 'gone', folder))).toEqual([]);
    });
  });

/*
 * Holds the simulation to the client's request table: sample requests get the expected answers,
 * the handlers cover exactly the requests in the table, and malformed requests are rejected with a
 * message that names the mistake.
 */
import { expect, test } from 'vitest';
import { TestClient } from './fixture';
import { HANDLERS } from './handlers';
import { SAMPLES } from './samples';
import table from './td-requests-1.8.67.json';

test('the demo account answers the client’s requests', async () => {
  await using client = await new TestClient().signIn();
  // One client asks everything in turn, because samples rely on earlier ones. An error is reduced
  // to its code, so a sample can expect { code: 404 }.
  for (const [{ '@type': type, ...members }, answer] of SAMPLES)
    expect(await client.ask(type, members as never).catch(({ code }) => ({ code })), type).toMatchObject(answer);
});

test('every request of the client has a handler', () => {
  // These two go to TDLib itself, not to a client.
  const rows = [...Object.keys(HANDLERS), 'setLogStream', 'setLogVerbosityLevel'];
  // Equality works both ways: a missing handler fails, and so does one for a request that the
  // table lacks.
  expect(rows.sort()).toEqual(table.Request.toSorted());
});

test.each([
  [{ chat_id: 1, limits: 5 }, 'getChatHistory has no field limits'],
  [{ chat_id: '5x' }, 'getChatHistory.chat_id wants long'],
  [{ chat_id: 1, limit: 2.5 }, 'getChatHistory.limit wants int'],
])('a malformed request is reported: %o', async (members, named) => {
  await using client = await new TestClient().signIn();
  await expect(client.ask('getChatHistory', members as never)).rejects.toThrow(named);
});

/*
 * Writes a state to disk and reads it back, then moves the times of another state in memory. Each
 * test gets its own state from `smallState`, and only the first uses the temporary folder.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { ids, smallState } from './fixture';
import { loadState, saveState, shiftTimes } from './snapshot';
import { newMessage } from './state';

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'site-'));
});
afterAll(() => rm(folder, { recursive: true }));

test('a stored state is loaded completely, and a damaged file is an error', async () => {
  const file = join(folder, 'state');
  expect(await loadState(file)).toBeNull();
  const state = smallState();
  const row = newMessage({ id: ids.open, sender_id: 1, created_at: 1000, stream: new Uint8Array([1, 2, 3]) });
  state.conversations.get(ids.direct)?.messages.push(row);
  await saveState(file, state);
  expect(await loadState(file)).toEqual(state);
  await writeFile(file, 'no state');
  await expect(loadState(file)).rejects.toThrow('Delete it to start anew');
});

test('shifting times changes no ids and key limits', () => {
  const state = smallState();
  // `shiftTimes` changes the state in place, so the comparison needs a separate deep copy.
  const before = structuredClone(state);
  const chat = state.conversations.get(ids.group);
  // This map's keys are user ids, not names ending in `_at`, so only the separate loop over topics
  // can move 5000 to 5100.
  chat?.topics.get(ids.open)?.muted.set(1, 5000);
  shiftTimes(state, (time) => time + 100);
  expect([chat?.created_at, chat?.topics.get(ids.open)?.muted.get(1)]).toEqual([
    (before.conversations.get(ids.group)?.created_at ?? 0) + 100,
    5100,
  ]);
  // Passes only while the fixture's users have no positive times, since a `last_seen_at` would
  // move too.
  expect(state.users).toEqual(before.users);
});

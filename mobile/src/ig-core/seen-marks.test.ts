/*
 * Checks which threads count as unread after a first load, after marks, and with more marks than
 * the limit; `unread` starts a new SeenMarks, so it sees only what was stored.
 */
import { expect, test } from 'vitest';
import { isUnread, SeenMarks } from './seen-marks';

/** A device. Each `start` reads what the one before has stored. */
function device(text: string | null = null) {
  const start = () => new SeenMarks({ get: async () => text, set: async (next) => void (text = next) });
  const unread = async (threads: Record<string, number>) => {
    const seen = (await start().load())!;
    return Object.keys(threads).filter((id) => isUnread(seen, id, threads[id]!, true));
  };
  return { start, unread };
}

test('only threads with messages after the first load are unread, until they are read', async () => {
  const fresh = device();
  await fresh.start().baseline([
    { id: 'lina', lastAt: 10 },
    { id: 'marco', lastAt: 20 },
  ]);
  // An older version didn't store the time of the first load.
  for (const { start, unread } of [fresh, device('{"lina":10,"marco":20}')]) {
    for (const id of ['lina', 'marco']) await start().mark(id, 90);
    expect(await unread({ lina: 90, marco: 91, late: 25, old: 9 })).toEqual(['marco', 'late']);
  }

  const busy = device();
  await busy.start().baseline([]);
  const marks = busy.start();
  // With a limit of 500, the 510 marks push out t1 to t10 and raise the common mark to 10. So t10
  // stays seen, while t12 at 13 is past its own mark of 12.
  for (let at = 1; at <= 510; at++) await marks.mark(`t${at}`, at);
  expect(await busy.unread({ t1: 1, t10: 10, t11: 11, t510: 510, t12: 13, new: 511 })).toEqual(['t12', 'new']);
});

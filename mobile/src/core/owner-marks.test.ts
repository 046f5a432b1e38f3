import { expect, test } from 'vitest';
import {
  forgetOwner,
  otherOwnersWithData,
  ownerMarks,
  rememberOwner,
  wipeDepartedOwners,
  wipeOtherOwners,
  type OwnerMark,
} from './owner-marks';

function store(text: string | null = null) {
  const kept = { text, locked: false };
  const read = async () => {
    if (kept.locked) throw new Error('locked');
    return kept.text;
  };
  return { kept, get: read, set: async (_key: string, next: string) => void (kept.text = next) };
}

/** Users with a folder on this computer. The folders of those in `empty` contain no accounts. */
function accounts(stored: readonly number[], empty: readonly number[] = []) {
  const wiped: number[] = [];
  let running = 0;
  let most = 0;
  return {
    owner: 1,
    wiped,
    most: () => most,
    fails: new Set<number>(),
    storedOwners: async () => stored,
    hasData: async (id: number) => stored.includes(id) && !empty.includes(id),
    async wipeOwner(id: number) {
      most = Math.max(most, ++running);
      await new Promise((resolve) => setImmediate(resolve));
      running--;
      if (this.fails.has(id)) throw new Error('in use');
      wiped.push(id);
    },
  };
}

test('parallel changes of the marks lose nothing, and a store that cannot be read is not written', async () => {
  const marks = store('[1]');
  await Promise.all([rememberOwner(marks, 3, 'c'), rememberOwner(marks, 2, 'b'), rememberOwner(marks, 3, 'new')]);
  await forgetOwner(marks, 3, 'c');
  expect(await ownerMarks(marks)).toEqual([
    { id: 2, mark: 'b' },
    { id: 3, mark: 'new' },
  ]);
  marks.kept.locked = true;
  await expect(rememberOwner(marks, 4, 'd')).rejects.toThrow('locked');
  expect(JSON.parse(marks.kept.text!)).toEqual({ 2: 'b', 3: 'new' });
});

test('the site is asked about at most twenty other users with data, and decides whose data is deleted', async () => {
  const everybody = Array.from({ length: 28 }, (_, at) => 28 - at);
  const place = { store: store('{"1":"me","3":"c","x":"y","40":"no data"}'), accounts: accounts(everybody, [2]) };
  place.accounts.fails.add(5);
  const asked: (readonly OwnerMark[])[] = [];
  const ask = async (owners: readonly OwnerMark[]) => {
    asked.push(owners);
    return { wipe: [1, 3, '4', 5, 6, 27] };
  };
  expect(await wipeDepartedOwners({ ...place, ask }, 1)).toEqual([3, 6]);
  expect(asked).toEqual([Array.from({ length: 20 }, (_, at) => ({ id: at + 3, mark: at === 0 ? 'c' : '' }))]);
  expect((await ownerMarks(place.store)).map(({ id }) => id)).toEqual([1, 40]);

  const nothing = [
    { ask: async () => ({}) },
    { ask: () => Promise.reject(new Error('offline')) },
    { ask, stillCurrent: () => false },
    { ask, accounts: accounts([1]) },
  ];
  for (const change of nothing) expect(await wipeDepartedOwners({ ...place, ...change }, 1)).toEqual([]);
  expect(asked).toHaveLength(2);
  place.store.kept.locked = true;
  await expect(wipeDepartedOwners({ ...place, ask }, 1)).rejects.toThrow('locked');
  expect([asked.length, place.accounts.wiped]).toEqual([2, [3, 6]]);
});

test('a mark stays until no messenger has data of its user', async () => {
  const [telegram, instagram] = [accounts([2, 3]), accounts([2])];
  const marks = store('{"2":"b","3":"c"}');
  const ask = async () => ({ wipe: [2, 3] });
  await wipeDepartedOwners({ store: marks, ask, accounts: telegram, otherMessenger: instagram }, 1);
  expect(await ownerMarks(marks)).toEqual([{ id: 2, mark: 'b' }]);
  await wipeDepartedOwners({ store: marks, ask, accounts: instagram, otherMessenger: { hasData: async () => false } }, 1);
  expect(await ownerMarks(marks)).toEqual([]);
});

test('a new sign-in during the wipe keeps its mark', async () => {
  const place = { store: store('{"2":"old"}'), accounts: accounts([2]) };
  const { wipeOwner } = place.accounts;
  place.accounts.wipeOwner = async (id) => {
    await rememberOwner(place.store, 2, 'new');
    await wipeOwner.call(place.accounts, id);
  };
  await wipeDepartedOwners({ ...place, ask: async () => ({ wipe: [2] }) }, 1);
  expect(await ownerMarks(place.store)).toEqual([{ id: 2, mark: 'new' }]);
});

test('the data of all other users can be deleted, three users at a time', async () => {
  const place = { store: store('{"9":"no folder"}'), accounts: accounts([1, 7, 6, 5, 4, 3, 2], [4]) };
  place.accounts.fails.add(3);
  const told: string[] = [];
  expect(await otherOwnersWithData(place, 1)).toEqual([2, 3, 5, 6, 7]);
  expect(await wipeOtherOwners(place, 1, (done, total) => told.push(`${done}/${total}`))).toEqual([2, 4, 5, 6, 7, 9]);
  expect([told, place.accounts.most()]).toEqual([['0/7', '1/7', '2/7', '3/7', '4/7', '5/7', '6/7', '7/7'], 3]);
});

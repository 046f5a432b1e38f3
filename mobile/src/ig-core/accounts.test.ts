import { expect, test } from 'vitest';
import { IgAccounts, type IgItems } from './accounts';
import type { BackendStorage } from './backend';
import { unusableBackend } from './backend';
import { finishConnect } from './connect';
import { newDraft } from './draft';
import { IgAccountLimitError, IgDuplicateAccountError } from './errors';
import { type IgOutgoing, ownMessage } from './records';
import { credentialFrom } from './token-keeper';

const profile = (igId: string, username = `shop${igId}`) => ({ igId, username, name: username, avatar: null });

/** A stored value whose encryption key is lost. */
const LOST = '?';

/** A device whose storage can fail. `opened` lists the accounts that were opened, each with the storage that it got. */
function device() {
  const stored = new Map<string, string>();
  /** Matches the operations that fail now, such as "get secret" and a key. */
  let broken: RegExp | null = null;
  let ids = 0;
  const items = (scope: string): IgItems => {
    const check = (act: string, key: string) => {
      const lost = act === 'get' && stored.get(`${scope} ${key}`) === LOST;
      if (lost || broken?.test(`${act} ${scope} ${key}`)) throw new Error('The key store does not answer.');
    };
    return {
      get: async (key) => (check('get', key), stored.get(`${scope} ${key}`) ?? null),
      set: async (key, value) => (check('set', key), void stored.set(`${scope} ${key}`, value)),
      remove: async (key) => (check('remove', key), void stored.delete(`${scope} ${key}`)),
    };
  };
  const opened: { key: string; credential: string; storage: BackendStorage }[] = [];
  const start = () =>
    new IgAccounts({
      plain: items('plain'),
      secret: items('secret'),
      randomId: () => `key${++ids}`,
      backend: ({ key }, credential, storage) => (opened.push({ key, credential, storage }), unusableBackend()),
    });
  return { stored, opened, start, break: (what: RegExp | null) => void (broken = what), now: () => Object.fromEntries(stored) };
}
const keysOf = (accounts: IgAccounts) => accounts.all().map(({ account }) => account.key);

test('accounts survive a restart, belong to one user, and are limited to three', async () => {
  const { start, stored, opened } = device();
  const first = start();
  await expect(first.add(7, 'business', profile('1'), 'a')).rejects.toThrow();
  await first.start(7);
  for (const igId of ['1', '2', '3']) await first.add(7, 'business', profile(igId), `token ${igId}`);
  await expect(first.add(7, 'business', profile('4'), 'x')).rejects.toThrow(IgAccountLimitError);
  await expect(first.add(7, 'business', profile('2'), 'x')).rejects.toThrow(IgDuplicateAccountError);
  await first.start(8);
  expect([keysOf(first), first.views.get()]).toEqual([[], []]);
  await first.add(8, 'business', profile('1'), 'other');

  const again = start();
  await again.start(7);
  expect(again.all().map(({ account }) => account.username)).toEqual(['shop1', 'shop2', 'shop3']);
  expect(opened.slice(-3).map(({ credential }) => credential)).toEqual(['token 1', 'token 2', 'token 3']);
  expect(await again.storedOwners()).toEqual([7, 8]);
  expect([...stored.keys()].filter((key) => key.includes('.cred.')).length).toBe(4);
});

test('a partly invalid account list keeps its valid entries', async () => {
  const { start, stored, opened } = device();
  const good = (key: string) => ({ key, kind: 'business', igId: '1' });
  const bad = [{ ...good('ab'), kind: 'shop' }, { ...good('cd'), igId: '1x' }, good('e'), null, 5];
  stored.set('plain tessarine.ig.accounts.7', JSON.stringify([...bad, good('k1'), good('k2'), good('k3'), good('k4')]));
  for (const key of ['k1', 'k2', 'k4']) stored.set(`secret tessarine.ig.cred.${key}`, 'token');
  stored.set('plain tessarine.ig.owners', '[1,0,-3,2.5,"7",9]');
  const accounts = start();
  await accounts.start(7);
  // An account without a stored sign-in stays in the list and needs reconnecting.
  expect([keysOf(accounts), opened.at(-1)!.credential]).toEqual([['k1', 'k2', 'k3'], '']);
  expect(await accounts.storedOwners()).toEqual([1, 9]);
});

test('an unreadable account list is replaced by an empty one, and a wipe still deletes the sign-ins that it named', async () => {
  const { start, stored, now, ...store } = device();
  const before = start();
  await before.start(7);
  for (const igId of ['1', '2']) await before.add(7, 'business', profile(igId), `token ${igId}`);
  const list = 'plain tessarine.ig.accounts.7';
  const cut = stored.get(list)!.slice(0, -5);
  stored.set(list, cut).set('plain tessarine.ig.owners', '[7');

  const accounts = start();
  store.break(/^set plain .*damaged/);
  await expect(accounts.start(7)).rejects.toThrow();
  expect(stored.get(list)).toBe(cut);
  store.break(null);
  await accounts.start(7);
  expect(keysOf(accounts)).toEqual([]);
  await accounts.add(7, 'business', profile('2'), 'again');
  // The list is damaged a second time.
  stored.set(list, stored.get(list)!.slice(0, -1));
  const later = start();
  expect([await later.storedOwners(), await later.hasData(7)]).toEqual([[7], true]);
  await later.start(7);
  expect([keysOf(later), await later.hasData(7)]).toEqual([[], true]);
  await later.stop({ isLost: false });
  await later.wipeOwner(7);
  expect([now(), await later.hasData(7)]).toEqual([{ 'plain tessarine.ig.owners': '[]' }, false]);
});

test('accounts that cannot be read are neither deleted nor overwritten', async () => {
  const { start, stored, opened, now, ...store } = device();
  const before = start();
  await before.start(7);
  await before.add(7, 'business', profile('1'), 'one');
  await before.add(7, 'business', profile('2'), 'two');
  const whole = now();

  const accounts = start();
  store.break(/^get plain/);
  await expect(accounts.start(7)).rejects.toThrow();
  await expect(accounts.add(7, 'business', profile('3'), 'three')).rejects.toThrow();
  await expect(accounts.remove('key1')).rejects.toThrow();
  expect([now(), keysOf(accounts)]).toEqual([whole, []]);
  store.break(null);

  // The list can be read again, but one sign-in can't: its account stays and needs reconnecting.
  store.break(/^get secret .*key2/);
  await accounts.start(7);
  expect([now(), keysOf(accounts), opened.at(-1)!.credential]).toEqual([whole, ['key1', 'key2'], '']);
  store.break(null);
  await accounts.start(7);
  expect([now(), opened.at(-1)!.credential]).toEqual([whole, 'two']);

  // A removal that fails can be tried again.
  store.break(/^remove secret/);
  await expect(accounts.remove('key1')).rejects.toThrow();
  expect([now(), keysOf(accounts)]).toEqual([whole, ['key1', 'key2']]);
  store.break(/^set secret/);
  await expect(accounts.add(7, 'business', profile('3'), 'three')).rejects.toThrow();
  expect(now()).toEqual(whole);
  store.break(null);
  await accounts.remove('key1');
  expect([keysOf(accounts), stored.has('secret tessarine.ig.cred.key1')]).toEqual([['key2'], false]);
});

test('wiping a former user deletes all their data, or fails and can be retried', async () => {
  const { start, stored, now, ...store } = device();
  const accounts = start();
  for (const user of [7, 8]) {
    await accounts.start(user);
    await accounts.add(user, 'business', profile('1'), `of ${user}`);
  }
  // Left behind by an expired session, which keeps unsent messages.
  stored.set('secret tessarine.ig.unsent.key1', '[]');
  const whole = now();
  await accounts.wipeOwner(8);
  expect(now()).toEqual(whole);
  for (const broken of [/^get plain .*accounts/, /^get plain .*owners/, /^remove secret/]) {
    store.break(broken);
    await expect(accounts.wipeOwner(7)).rejects.toThrow();
    expect(await accounts.hasData(7)).toBe(true);
  }
  store.break(null);
  await accounts.wipeOwner(7);
  expect(Object.keys(now()).toSorted()).toEqual([
    'plain tessarine.ig.accounts.8',
    'plain tessarine.ig.owners',
    'secret tessarine.ig.cred.key2',
  ]);
  expect([await accounts.hasData(7), await accounts.storedOwners()]).toEqual([false, [8]]);
});

test('unsent messages and drafts survive a restart and an expired session, but not a sign-out', async () => {
  const { start, stored, ...store } = device();
  const begin = async () => {
    const accounts = start();
    await accounts.start(7);
    const session = accounts.all()[0] ?? (await accounts.add(7, 'business', profile('1'), 'a'));
    const write = async (id: string, outgoing: IgOutgoing = { kind: 'text', text: id, replyTo: 'm' }) => {
      session.store.addPending('t', ownMessage('t', outgoing, { id, from: '1', at: 1 }));
      await session.saved();
    };
    return { accounts, write, unsent: () => session.store.unsent.get(), draft: session.store.draft('t') };
  };
  const first = await begin();
  await first.write('One');
  await first.write('Photo', { kind: 'image', bytes: new Uint8Array(3), mime: 'image/jpeg' });
  const begun = newDraft('Half a th', first.unsent()[0]);
  first.draft.set(begun);
  await first.accounts.saved();
  store.break(/^get secret .*unsent/);
  await (await begin()).write('Not in its place');
  store.break(null);
  const next = await begin();
  expect(next.unsent()).toEqual(first.unsent().map((one) => ({ ...one, pending: false, failed: true })));
  expect(next.draft.get()).toEqual(begun);
  await next.write('Too long for the store', { kind: 'text', text: 'ї'.repeat(40_000) });
  await next.write('Two');
  const last = await begin();
  expect(last.unsent().map(({ id }) => id)).toEqual(['One', 'Photo', 'Two']);

  const sealed = 'secret tessarine.ig.unsent.key1';
  const whole = stored.get(sealed);
  stored.set(sealed, LOST);
  const session = await last.accounts.reconnect(7, profile('1'), 'b');
  await session!.saved();
  expect(stored.get(sealed)).toBe(whole);
  session!.store.draft('t').set(newDraft('Half a thought'));
  await last.accounts.stop({ isLost: true });
  await last.accounts.start(7);
  const { store: found } = last.accounts.all()[0]!;
  expect([found.unsent.get().length, found.draft('t').get().text]).toEqual([3, 'Half a thought']);
  await last.accounts.stop({ isLost: false });
  expect(stored.has(sealed)).toBe(false);
});

test('a message that is sent during a reconnect of its account is not unsent after a restart', async () => {
  const { start, stored } = device();
  const accounts = start();
  await accounts.start(7);
  const { store, saved } = await accounts.add(7, 'business', profile('1'), 'a');
  const message = ownMessage('t', { kind: 'text', text: 'Yes' }, { id: 'sending', from: '1', at: 1 });
  store.addPending('t', message);
  await saved();
  const set = stored.set.bind(stored);
  stored.set = (key, value) => {
    if (value === 'b') store.settlePending('t', 'sending', { ...message, id: 'sent' });
    return set(key, value);
  };
  await accounts.reconnect(7, profile('1'), 'b');
  await expect.poll(() => stored.get('secret tessarine.ig.unsent.key1')).toBe('[]');
});

test('a replaced or removed session no longer writes to the storage', async () => {
  const { start, stored, opened } = device();
  const accounts = start();
  await accounts.start(7);
  const { store } = await accounts.add(7, 'business', profile('1'), 'first');
  for (const id of ['sent', 'refused', 'on its way'])
    store.addPending('t', ownMessage('t', { kind: 'text', text: id }, { id, from: '1', at: 1 }));
  store.settlePending('t', 'sent', store.messages('t').get()[1]!);
  store.settlePending('t', 'refused', null);
  const next = await accounts.reconnect(7, profile('1', 'renamed'), 'second');
  // Unsent messages exist only on this device, so the new session takes them over.
  const failed = { failed: true, pending: false };
  const kept = next!.store.messages('t').get();
  expect(kept.toSorted((one, other) => other.text.localeCompare(one.text))).toMatchObject([
    { text: 'refused', ...failed },
    { text: 'on its way', ...failed },
  ]);
  const [old, present] = opened;
  await old!.storage.saveCredential('renewed too late');
  await old!.storage.seen.set('{}');
  expect(stored.get('secret tessarine.ig.cred.key1')).toBe('second');
  expect(accounts.get('key1')?.account.username).toBe('renamed');
  await present!.storage.saveCredential('renewed');
  expect(stored.get('secret tessarine.ig.cred.key1')).toBe('renewed');
  await accounts.remove('key1');
  await present!.storage.saveCredential('back from the dead');
  await present!.storage.seen.set('{}');
  expect([...stored.keys()]).toEqual(['plain tessarine.ig.owners', 'plain tessarine.ig.accounts.7']);
});

test('a connected account is stored only for the user who started the connection', async () => {
  const { start, now } = device();
  const accounts = start();
  const unlinked: string[] = [];
  const unlink = async (igId: string) => void unlinked.push(igId);
  const grant = (igId: string) => ({ profile: profile(igId), credential: credentialFrom('t', 60, 0) });
  await accounts.start(7);
  for (const igId of ['1', '2', '3', '1']) expect(await finishConnect(accounts, 7, grant(igId), unlink)).toEqual({ ok: true });
  expect(keysOf(accounts).length).toBe(3);
  expect(await finishConnect(accounts, 7, grant('4'), unlink)).toEqual({ ok: false, reason: 'device_limit' });
  expect(unlinked).toEqual(['4']);
  await accounts.start(8);
  const whole = now();
  await expect(finishConnect(accounts, 7, grant('5'), unlink)).rejects.toThrow();
  expect(now()).toEqual(whole);
});

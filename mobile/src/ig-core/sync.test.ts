/*
 * Tests how the sync and the account lifecycle decide when to request something. `account`
 * connects an IgSync to a backend that serves two lists, `inbox` and `talk`, and to a clock that
 * moves only in `pass`. A test changes the lists, triggers the sync, and reads from `asked` which
 * requests went out, from `news` which threads were announced, and from `waits` when the next poll
 * is due. One test checks the delay calculation alone. The last replaces the syncs with recorders,
 * to see which calls the lifecycle makes on them.
 */
import { expect, test } from 'vitest';
import { createStore } from '../core/store';
import { IgAccountStore } from './account-store';
import { IgAccounts, type IgItems, type IgSession } from './accounts';
import { type IgBackend, unusableBackend } from './backend';
import { IgAuthError, IgError, IgRateLimitError } from './errors';
import { startInstagramLifecycle } from './lifecycle';
import { POLL, pollDelay } from './poll-delay';
import type { IgDirectMessage, IgDirectThread, IgPage } from './records';
import { IgSync } from './sync';
import { IdempotentRequests } from './idempotent-requests';

const thread = (id: string, lastAt: number, rest: Partial<IgDirectThread> = {}): IgDirectThread => ({
  id,
  account: 'shop',
  title: id,
  peers: [{ id: `of ${id}`, username: id, name: id, avatar: null }],
  lastAt,
  preview: '',
  previewKind: 'text',
  previewOutgoing: false,
  unread: 0,
  lastInboundAt: lastAt,
  group: false,
  ...rest,
});
const message = (id: string, at: number, outgoing = false): IgDirectMessage => ({
  id,
  threadId: 't',
  from: outgoing ? 'me' : 'them',
  at,
  text: id,
  attachments: [],
  replyTo: null,
  reactions: [],
  outgoing,
  unsupported: false,
});

/** Lets all pending promises run. */
const settle = () => new Promise((done) => setImmediate(done));

/** An account whose responses and clock the test controls. */
function account(mode: 'push' | 'poll' = 'push') {
  let now = 1_000_000;
  const timers = new Map<number, { at: number; run: () => void }>();
  let count = 0;
  const asked: string[] = [];
  const inbox: IgDirectThread[] = [];
  const talk: IgDirectMessage[] = [];
  let failure: Error | null = null;
  // Cursors are positions in the list. Of five items, the first page holds 0 to 2 and has the
  // cursor 3, the second holds 3 and 4 and has none. Entries put in front of the list shift what
  // an older cursor returns.
  const page = <T>(items: readonly T[], cursor: string | null, size = 3): IgPage<T> => {
    const start = Number(cursor ?? 0);
    return { items: items.slice(start, start + size), cursor: start + size < items.length ? String(start + size) : null };
  };
  // A request is recorded at once, but the failure and the list are read only after the wait. So a
  // response reflects what a test changed while the request was on its way.
  const answer = async <T>(what: string, give: () => T): Promise<T> => {
    asked.push(what);
    await settle();
    if (failure) throw failure;
    return give();
  };
  const backend: IgBackend = {
    ...unusableBackend(),
    threads: (cursor) => answer(`inbox ${cursor ?? ''}`.trim(), () => page(inbox, cursor)),
    messages: ({ id }, cursor) => answer(`${id} ${cursor ?? ''}`.trim(), () => page(talk, cursor)),
  };
  const session: IgSession = {
    account: { key: 'shop', kind: 'business', igId: '1', username: '', name: '', avatar: null },
    backend,
    store: new IgAccountStore(),
    idempotent: new IdempotentRequests(),
    saved: async () => {},
  };
  const news: string[] = [];
  const env = {
    now: () => now,
    random: () => 0.5,
    timer: (run: () => void, ms: number) => {
      const id = ++count;
      timers.set(id, { at: now + ms, run });
      return () => void timers.delete(id);
    },
  };
  const makeSync = () => new IgSync(session, mode, env, (threads) => news.push(...threads.map(({ id }) => id)));
  return {
    session,
    makeSync,
    sync: makeSync(),
    inbox,
    talk,
    news,
    fail: (error: Error | null) => void (failure = error),
    /** The requests since the last call. */
    async asked() {
      for (let turn = 0; turn < 30; turn++) await settle();
      return asked.splice(0);
    },
    /** Milliseconds until each timer. */
    waits: () => [...timers.values()].map(({ at }) => at - now).toSorted((one, other) => one - other),
    async pass(ms: number) {
      const until = now + ms;
      // Runs timers one by one in order of time, with the clock set to each one's moment. Settling
      // first lets responses set their timers. In `pass(70_000)`, a poll due after 60,000 runs,
      // and the next, set for 120,000, stays.
      for (;;) {
        for (let turn = 0; turn < 30; turn++) await settle();
        const due = [...timers].filter(([, { at }]) => at <= until).toSorted(([, one], [, other]) => one.at - other.at)[0];
        if (!due) break;
        now = due[1].at;
        timers.delete(due[0]);
        due[1].run();
      }
      now = until;
    },
  };
}

test('the polling delays of the inbox and the open thread', () => {
  const usual = {
    target: 'inbox',
    mode: 'push',
    foreground: true,
    realtimeUp: false,
    idleMs: 0,
    failures: 0,
    blockedUntil: null,
    now: 0,
  } as const;
  // Without realtime the inbox delay doubles with each failure, from 60,000 to 480,000 after
  // three, up to 600,000. Null means no polling. With realtime the inbox needs none, but a failure
  // brings it back, and so does a block, which lasts until 500 in the last case.
  const cases = [
    [{}, 60_000],
    [{ foreground: false }, 60_000],
    [{ realtimeUp: true }, null],
    [{ realtimeUp: true, failures: 1 }, 30_000],
    [{ failures: 3 }, 480_000],
    [{ failures: 40 }, 600_000],
    [{ target: 'thread', realtimeUp: true }, 15_000],
    [{ target: 'thread', foreground: false }, null],
    [{ mode: 'poll', idleMs: 150_000 }, 80_000],
    [{ mode: 'poll', idleMs: 150_000, target: 'thread' }, 16_000],
    [{ mode: 'poll', idleMs: 1e9, foreground: false }, 300_000],
    [{ realtimeUp: true, blockedUntil: 500 }, 500],
  ] as const;
  for (const [given, delay] of cases) expect([given, pollDelay({ ...usual, ...given })]).toEqual([given, delay]);
});

test('with a realtime connection nothing is polled, only events cause requests', async () => {
  const { sync, inbox, news, session, ...shop } = account();
  inbox.push(thread('t', 5));
  sync.start();
  expect(await shop.asked()).toEqual(['inbox']);
  sync.setRealtime(true);
  // Events from before the connection are lost, so everything is read once more.
  expect(await shop.asked()).toEqual(['inbox']);
  await shop.pass(3_600_000);
  expect([await shop.asked(), news]).toEqual([[], []]);
  inbox.unshift(thread('new', 9));
  sync.onEvent({ account: '1', kind: 'message', peer: 'of new', id: 'm' });
  sync.onEvent({ account: '1', kind: 'comment', peer: null, id: 'c' });
  // An event that arrives during a refresh can lead to another one. The single `inbox` therefore
  // shows that the comment event asked for none.
  expect([await shop.asked(), news, session.store.threads.get().length]).toEqual([['inbox'], ['new'], 2]);
  // The time of our own message is only estimated, and may be later than that of the next message.
  session.store.updateThread('new', { lastAt: 90_000, previewOutgoing: true });
  // The new time, 12, is far below the stored 90,000. The thread has to be announced anyway,
  // because the stored time belongs to our own message.
  inbox[0] = thread('new', 12);
  sync.onEvent({ account: '1', kind: 'message', peer: 'of new', id: 'm' });
  expect([await shop.asked(), news]).toEqual([['inbox'], ['new', 'new']]);
  // Two events during a refresh cause one more refresh.
  for (let times = 0; times < 3; times++) sync.onEvent({ account: '1', kind: 'message', peer: null, id: null });
  expect(await shop.asked()).toEqual(['inbox', 'inbox']);
});

test('without realtime a message appears within 70 seconds, and at once when the window is shown again', async () => {
  const { sync, inbox, news, ...shop } = account();
  sync.start();
  await shop.asked();
  for (let at = 1; at < 4; at++) {
    inbox.unshift(thread(`t${at}`, at));
    await shop.pass(70_000);
    expect(news.at(-1)).toBe(`t${at}`);
  }
  await shop.asked();
  // A user who switches windows every 50 seconds must get notifications, too.
  for (let at = 4; at < 7; at++) {
    sync.setForeground(false);
    await shop.pass(50_000);
    // The thread appears only after the time has passed, and `asked` doesn't move the clock. So it
    // is the return to the foreground that has to cause the refresh.
    inbox.unshift(thread(`t${at}`, at));
    sync.setForeground(true);
    await shop.asked();
    expect(news.at(-1)).toBe(`t${at}`);
  }
});

test('a refresh loads pages until it reaches a known entry, the first refresh only one page', async () => {
  const { sync, inbox, talk, news, session, ...shop } = account();
  const { store } = session;
  inbox.push(...[9, 8, 7, 6, 5].map((at) => thread(`old${at}`, at)));
  talk.push(...[5, 4, 3, 2].map((at) => message(`m${at}`, at)));
  sync.start();
  expect(await shop.asked()).toEqual(['inbox']);
  sync.openThread('old9');
  expect(await shop.asked()).toEqual(['old9']);
  // Our own message is known already. It must not stop the refresh before the missing messages.
  store.addPending('old9', message('local', 30, true));
  store.settlePending('old9', 'local', message('mine', 30, true));
  // The message list now has twelve entries: `mine`, m13 to m7, and m5 to m2. The pages at 0 and 3
  // hold nothing known except `mine`. The page at 6 holds m8, m7 and m5, and m5 ends the refresh.
  talk.unshift(message('mine', 30, true), ...[13, 12, 11, 10, 9, 8, 7].map((at) => message(`m${at}`, at)));
  inbox.unshift(...[20, 19, 18, 17].map((at) => thread(`new${at}`, at)));
  sync.look();
  expect(await shop.asked()).toEqual(['inbox', 'old9', 'inbox 3', 'old9 3', 'old9 6']);
  expect(news).toEqual(['new20', 'new19', 'new18', 'new17']);
  expect(store.threads.get().map(({ id }) => id)).toEqual(['new20', 'new19', 'new18', 'new17', 'old9', 'old8', 'old7']);
  expect(
    store
      .messages('old9')
      .get()
      .map(({ at }) => at),
  ).toEqual([3, 4, 5, 7, 8, 9, 10, 11, 12, 13, 30]);
  // The cursors of the older pages are unchanged.
  await Promise.all([sync.loadOlderThreads(), sync.loadOlderThreads()]);
  await sync.loadOlderMessages('old9');
  // Two parallel calls for older threads make a single request. Both lists continue at 3, where
  // their first load had ended, not where the refresh stopped.
  expect(await shop.asked()).toEqual(['inbox 3', 'old9 3']);
});

test('an old thread that moves up after a newer one is deleted causes no notification', async () => {
  const { sync, inbox, news, asked } = account();
  inbox.push(...[9, 8, 7, 6].map((at) => thread(`t${at}`, at)));
  sync.start();
  await asked();
  inbox.shift();
  sync.look();
  await asked();
  // Its time, 8, is below that of the deleted t9 and still has to count as news.
  inbox.unshift(thread('new', 8));
  sync.look();
  await asked();
  expect(news).toEqual(['new']);
});

test('failures back off, a rate limit is respected, and a refused sign-in stops the sync', async () => {
  const { sync, inbox, session, ...shop } = account();
  inbox.push(thread('t', 5));
  sync.start();
  await shop.asked();
  shop.fail(new IgError('no'));
  await shop.pass(POLL.pushInboxDown);
  // The usual 60,000 doubles with each failure in a row, so the wait after the next one is
  // 240,000.
  expect(shop.waits()).toEqual([120_000]);
  await shop.pass(120_000);
  expect(shop.waits()).toEqual([240_000]);
  shop.fail(new IgRateLimitError(123_456));
  await shop.pass(240_000);
  // The wait that the error carries replaces the 480,000 that a third ordinary failure would
  // bring.
  expect(shop.waits()).toEqual([123_456]);
  shop.fail(null);
  await shop.pass(123_456);
  expect(shop.waits()).toEqual([POLL.pushInboxDown]);
  shop.fail(new IgAuthError());
  await shop.pass(POLL.pushInboxDown);
  expect([shop.waits(), session.store.state.get()]).toEqual([[], 'reconnect']);
  await shop.asked();
  sync.onEvent({ account: '1', kind: 'message', peer: null, id: null });
  expect(await shop.asked()).toEqual([]);
});

test('a response after the stop changes nothing', async () => {
  const { sync, inbox, news, session, asked } = account();
  inbox.push(thread('t', 5));
  sync.start();
  await asked();
  inbox.unshift(thread('late', 6));
  // The request isn't awaited: its response, which contains `late`, arrives only in `asked`, after
  // the stop and the clearing of the store.
  void sync.refreshInbox();
  sync.stop();
  session.store.clear();
  await asked();
  expect([session.store.threads.get(), news]).toEqual([[], []]);
});

test('a thread opened before the inbox is loaded loads right after it', async () => {
  const { sync, inbox, session, asked } = account();
  inbox.push(thread('t', 5));
  sync.openThread('t');
  sync.start();
  // The thread's request has to wait for the inbox, since the store doesn't know the thread
  // before. Null is the cursor of its only page, as `talk` is empty.
  expect([await asked(), session.store.messagesCursor('t')]).toEqual([['inbox', 't'], null]);
});

test('accounts stay open while their user is signed in, and each gets only its own events', async () => {
  // Holds both plain and secret items. It outlives the sign-outs, so the user with id 7 can get an
  // account back at the end.
  const stored = new Map<string, string>();
  const items: IgItems = {
    get: async (key) => stored.get(key) ?? null,
    set: async (key, text) => void stored.set(key, text),
    remove: async (key) => void stored.delete(key),
  };
  let ids = 0;
  const accounts = new IgAccounts({ plain: items, secret: items, randomId: () => `key${++ids}`, backend: unusableBackend });
  const state = createStore({ phase: 'signed_out', idle: false });
  let user: { id: number } | null = null;
  const up = createStore(false);
  const windowShown = createStore(true);
  const heard: string[] = [];
  const hears = { instagram: (_: unknown) => {}, listening: () => {} };
  const syncs = new Map<string, IgSync>();
  const log = (name: string, ...what: unknown[]) => void heard.push([name, ...what].join(' '));
  const stop = startInstagramLifecycle({
    session: { state, user: () => user },
    accounts,
    realtime: {
      up,
      onInstagram: (listener) => ((hears.instagram = listener), () => {}),
      onListening: (listener) => ((hears.listening = listener), () => {}),
    },
    windowShown,
    syncs,
    // Records calls instead of syncing. Only boolean arguments are logged, so an event shows up as
    // `key2 onEvent` without its content.
    makeSync: ({ account: { key } }) =>
      Object.fromEntries(
        ['start', 'stop', 'look', 'setRealtime', 'setForeground', 'onEvent'].map((name) => [
          name,
          (given: unknown) => log(key, name, ...(typeof given === 'boolean' ? [given] : [])),
        ]),
      ) as unknown as IgSync,
    unlink: async (igId) => log('unlink', igId),
    wipeDeparted: async (id) => log('wipe for', id),
  });
  const phase = async (next: string, who = user) => {
    // The user is set first, because the lifecycle can read it as soon as the state changes.
    user = who;
    state.set({ phase: next, idle: false });
    await settle();
    return heard.splice(0);
  };
  const profile = (igId: string) => ({ igId, username: '', name: '', avatar: null });

  expect(await phase('ready', { id: 7 })).toEqual(['wipe for 7']);
  await accounts.add(7, 'business', profile('1'), 't');
  await accounts.add(7, 'business', profile('2'), 't');
  expect(heard.splice(0)).toEqual(
    ['key1', 'key2'].flatMap((key) => [`${key} setRealtime false`, `${key} setForeground true`, `${key} start`]),
  );
  hears.listening();
  expect(heard.splice(0)).toEqual(['key1 setRealtime true', 'key2 setRealtime true']);
  // Of the three, only the first gets through: no connected account has the id 3, and the last is
  // a number, while ids are strings.
  for (const account of ['2', '3', 2]) hears.instagram({ account, kind: 'message' });
  expect(heard.splice(0)).toEqual(['key2 onEvent']);
  hears.instagram({ account: '1', kind: 'unlinked' });
  expect([heard.splice(0), accounts.get('key1')?.store.state.get()]).toEqual([['key1 stop'], 'reconnect']);

  // A lock keeps the accounts open. An unlock refreshes them.
  up.set(true);
  up.set(false);
  heard.splice(0);
  expect(await phase('locked')).toEqual([]);
  expect(await phase('ready')).toEqual(['key1 look', 'key2 look']);
  await accounts.remove('key2');
  expect(heard.splice(0)).toEqual(['key2 stop', 'unlink 2']);

  // Signing out closes the accounts but keeps them in storage. key1 is stopped a second time, as
  // the unlinking left it open.
  expect(await phase('signed_out', null)).toEqual(['key1 stop']);
  expect([accounts.all(), syncs.size]).toEqual([[], 0]);
  expect(await phase('ready', { id: 8 })).toEqual(['wipe for 8']);
  expect(accounts.all()).toEqual([]);
  expect(await phase('signed_out', null)).toEqual([]);
  expect((await phase('ready', { id: 7 })).at(-1)).toBe('wipe for 7');
  // The account returns for the same user, read from `stored`. The one with id 2 was removed, so
  // it stays away.
  expect(accounts.all().map(({ account }) => account.igId)).toEqual(['1']);
  stop();
});

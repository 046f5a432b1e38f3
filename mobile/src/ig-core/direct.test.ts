import { expect, test } from 'vitest';
import { IgAccountStore } from './account-store';
import type { IgSession } from './accounts';
import { type IgBackend, unusableBackend } from './backend';
import { canAnswer, seenTarget, sendMessage, windowNotice } from './direct';
import { IgAuthError, IgNetworkError, IgWindowClosedError } from './errors';
import type { IgDirectMessage, IgDirectThread } from './records';
import type { IgSync } from './sync';

const HOUR = 3_600_000;
const NOW = 1_800_000_000_000;

const thread = (rest: Partial<IgDirectThread> = {}): IgDirectThread => ({
  id: 't',
  account: 'shop',
  title: 'lina',
  peers: [{ id: '9', username: 'lina', name: 'lina', avatar: null }],
  lastAt: NOW,
  preview: '',
  previewKind: 'text',
  previewOutgoing: true,
  unread: 0,
  lastInboundAt: null,
  group: false,
  ...rest,
});
const message = (id: string, at: number, rest: Partial<IgDirectMessage> = {}): IgDirectMessage => ({
  id,
  threadId: 't',
  from: '9',
  at,
  text: id,
  attachments: [],
  replyTo: null,
  reactions: [],
  outgoing: false,
  unsupported: false,
  ...rest,
});

function session(kind: 'business' | 'personal' = 'business', backend: Partial<IgBackend> = {}): IgSession {
  const store = new IgAccountStore();
  store.applyThreads({ items: [thread()], cursor: null }, 'latest');
  return {
    account: { key: 'shop', kind, igId: '1', username: '', name: '', avatar: null },
    store,
    backend: { ...unusableBackend(), ...backend },
  };
}

test('how long a customer can be answered', () => {
  const [shop, person] = [session(), session('personal')];
  const closed = { key: 'ig_window_closed' };
  // The last word was ours, and no message has been loaded yet: nobody knows.
  expect([windowNotice(shop, thread(), NOW), canAnswer(shop, thread(), NOW)]).toEqual([null, true]);
  shop.store.applyMessages('t', { items: [message('ours', NOW, { outgoing: true })], cursor: null }, 'latest');
  expect(windowNotice(shop, thread(), NOW)).toEqual(closed);
  // An older message tells when she last wrote.
  shop.store.applyMessages('t', { items: [message('hers', NOW - HOUR)], cursor: null }, 'older');
  expect(shop.store.thread('t')!.lastInboundAt).toBe(NOW - HOUR);
  const cases = [
    [18 * HOUR - 60_000, null],
    [18 * HOUR + 1000, { key: 'ig_window_hours', hours: 6 }],
    [24 * HOUR - 60_000, { key: 'ig_window_hours', hours: 1 }],
    [24 * HOUR, { key: 'ig_window_human_agent' }],
    [7 * 24 * HOUR - 1, { key: 'ig_window_human_agent' }],
    [7 * 24 * HOUR, closed],
    [-HOUR, null],
  ] as const;
  for (const [ago, notice] of cases) {
    const asked = thread({ lastInboundAt: NOW - ago });
    expect([ago, windowNotice(shop, asked, NOW), canAnswer(shop, asked, NOW)]).toEqual([ago, notice, notice !== closed]);
    expect(windowNotice(person, asked, NOW)).toBeNull();
  }
  const group = thread({ group: true, lastInboundAt: NOW });
  expect([windowNotice(shop, group, NOW), canAnswer(shop, group, NOW)]).toEqual([{ key: 'ig_fwd_window_closed' }, false]);
});

test('a thread is read up to the last message of the other side', () => {
  const [hers, ours] = [message('hers', NOW + 5), message('ours', NOW + 9, { outgoing: true })];
  expect(seenTarget(thread(), [])).toBeNull();
  expect(seenTarget(thread(), [hers, ours])).toBeNull();
  expect(seenTarget(thread(), [ours, hers])?.lastAt).toBe(NOW + 5);
  // What never reached her is no answer.
  expect(seenTarget(thread(), [hers, { ...ours, failed: true }])?.lastAt).toBe(NOW + 5);
});

test('each message of this device is accounted for by one of Instagram’s', async () => {
  const answers: (() => Promise<IgDirectMessage | null>)[] = [];
  const shop = session('business', { send: () => answers.shift()!() });
  const { store } = shop;
  const sync = { activity() {}, loadMessages: async () => {} } as unknown as IgSync;
  const to = { session: shop, sync, thread: thread({ lastInboundAt: NOW }) };
  const say = (id: string, answer: () => Promise<IgDirectMessage | null>) => {
    answers.push(answer);
    return sendMessage(to, { kind: 'text', text: 'Yes' }, NOW, id);
  };
  const shown = () =>
    store
      .messages('t')
      .get()
      .map(({ id, failed }) => (failed ? `${id} failed` : id));
  const refuse = (error: Error) => () => Promise.reject(error);

  expect(await say('a', async () => message('m1', NOW, { outgoing: true, text: 'Yes' }))).toEqual({ ok: true });
  expect(await say('b', async () => null)).toEqual({ ok: true });
  expect(await say('c', refuse(new IgNetworkError()))).toEqual({ ok: false, key: 'ig_error_generic' });
  expect(await say('d', refuse(new IgWindowClosedError()))).toEqual({ ok: false, key: 'ig_send_window_closed' });
  expect(shown()).toEqual(['c failed', 'd failed', 'm1', 'sent-b']);
  // Two more have arrived than were confirmed; an equal one of another hour is none of them.
  const arrived = ['m1', 'm2', 'm3'].map((id) => message(id, NOW + 2000, { outgoing: true, text: 'Yes' }));
  const older = message('m0', NOW - HOUR, { outgoing: true, text: 'Yes' });
  store.applyMessages('t', { items: [...arrived, older], cursor: null }, 'latest');
  expect(shown().length).toBe(5);
  expect(shown().filter((id) => id.startsWith('m'))).toEqual(['m0', 'm1', 'm2', 'm3']);
  expect(await say('e', refuse(new IgAuthError()))).toEqual({ ok: false, key: 'ig_reconnect' });
  expect(store.state.get()).toBe('reconnect');
});

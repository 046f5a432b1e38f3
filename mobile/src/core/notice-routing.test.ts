import { beforeEach, expect, test, vi } from 'vitest';
import {
  dismissNotificationAsync,
  getPresentedNotificationsAsync,
  scheduleNotificationAsync,
  setNotificationHandler,
} from '../desktop/notifications';
import { badgeCount, noticeRouting } from './notice-routing';
import type { Session } from './session';
import { createStore } from './store';

const CHAT = '01j8zq3v5n6w7x8y9zabcdefgh';
const log: unknown[] = [];
let click: (id: string, data: Record<string, unknown>) => void = () => {};

beforeEach(() => {
  log.length = 0;
  setNotificationHandler(null);
  vi.stubGlobal('tessarine', {
    notifications: {
      show: (notice: object) => log.push(notice),
      dismiss: (id: string) => log.push(`dismissed ${id}`),
      onClick: (listener: typeof click) => ((click = listener), () => (click = () => {})),
    },
    ui: { setUnread: (count: number) => log.push(`badge ${count}`) },
  });
});

/** Routing over a session at the lock screen, with a pane that can or can't navigate. */
function routed(pane = { ready: true }) {
  const state = createStore({ phase: 'locked' });
  const opened = (what: string) => (target?: unknown) => void log.push([what, target]);
  const { startPush, onNavigationReady } = noticeRouting({
    ready: () => pane.ready,
    openChat: opened('chat'),
    openNotificationsPage: opened('notifications'),
    openTelegram: opened('telegram'),
    openInstagram: opened('instagram'),
    telegramChatOnScreen: (account, chat) => account === 'a' && chat === 42,
    instagramThreadOnScreen: (key, thread) => key === 'k' && thread === 't',
  });
  const list = createStore(0);
  const counts: { report: (counts: readonly number[]) => void } = { report: () => {} };
  const stop = startPush({
    session: { state } as unknown as Session,
    chats: { list, openConversationId: CHAT, unreadTotal: () => list.get() },
    calls: { askSystemPermissions: async () => {} },
    push: { enable: async () => {} },
    unread: [(report) => ((counts.report = report), () => {})],
  });
  return { pane, stop, onNavigationReady, list, counts, phase: (phase: string) => state.set({ phase }) };
}

test('a notification is shown unless its chat is on the screen', async () => {
  const cases: [Record<string, unknown>, boolean][] = [
    [{ tg_account: 'a', tg_chat: 42 }, false],
    [{ tg_account: 'a', tg_chat: 43 }, true],
    [{ tg_account: 'a' }, true],
    [{ ig_key: 'k', ig_thread: 't' }, false],
    [{ ig_key: 'k', ig_thread: 'u' }, true],
    [{ conversation_id: CHAT }, false],
    [{}, true],
  ];
  routed();
  for (const [data, shown] of cases) {
    log.length = 0;
    const id = await scheduleNotificationAsync({ content: { title: 'T', data, sound: 'default' } });
    expect(log).toEqual(shown ? [{ id, title: 'T', body: '', silent: false, data }] : []);
    expect((await getPresentedNotificationsAsync()).some(({ request }) => request.identifier === id)).toBe(shown);
    await dismissNotificationAsync(id);
  }
  log.length = 0;
  await scheduleNotificationAsync({ identifier: 'quiet', content: { body: 'B' } });
  expect(log).toEqual([{ id: 'quiet', title: '', body: 'B', silent: true, data: {} }]);

  const handleError = vi.fn();
  setNotificationHandler({ handleNotification: () => Promise.reject(new Error('broken')), handleError });
  log.length = 0;
  await scheduleNotificationAsync({ identifier: 'lost', content: {} });
  expect([log, handleError.mock.calls]).toEqual([[], [['lost', new Error('handler failed')]]]);
});

test('a click on a notification opens its chat or page', () => {
  const { phase } = routed();
  phase('ready');
  const cases: [Record<string, unknown>, unknown[]][] = [
    [{ ig_key: 'k', ig_thread: 't', tg_account: 'a' }, ['instagram', { key: 'k', thread: 't' }]],
    [{ tg_account: 'a', tg_chat: '42' }, ['telegram', { account: 'a', chat: 42 }]],
    [{ tg_account: 'a', tg_chat: 'x' }, ['telegram', { account: 'a', chat: null }]],
    [{ ig_account: '12345', tag: 'x-comment' }, ['instagram', { igId: '12345', kind: 'comment' }]],
    [{ url: 'https://chat.example/notifications', conversation_id: CHAT }, ['notifications', undefined]],
    [{ url: `https://chat.example/chat?c=${CHAT.toUpperCase()}` }, ['chat', { id: CHAT, groupCall: false }]],
    [{ conversation_id: CHAT, tag: 'call-1' }, ['chat', { id: CHAT, groupCall: true }]],
  ];
  for (const [data, opened] of cases) {
    log.length = 0;
    click('n', data);
    expect(log).toEqual([opened]);
  }
  log.length = 0;
  for (const data of [{}, { conversation_id: CHAT.slice(1) }, { conversation_id: `8${CHAT.slice(1)}` }, { ig_account: 'letters' }])
    click('n', data);
  expect(log).toEqual([]);
});

test('a click made while locked opens its chat once, after the unlock, when the pane can navigate', () => {
  const pane = { ready: false };
  const { phase, onNavigationReady } = routed(pane);
  click('old', { conversation_id: `7${CHAT.slice(1)}` });
  click('new', { conversation_id: CHAT });
  phase('ready');
  expect(log).toEqual([]);
  pane.ready = true;
  onNavigationReady();
  onNavigationReady();
  expect(log).toEqual([['chat', { id: CHAT, groupCall: false }]]);
});

test('a click of the previous user opens nothing for the next one', () => {
  const { phase } = routed();
  click('theirs', { tg_account: 'a', tg_chat: 42 });
  phase('signed_out');
  log.length = 0;
  phase('ready');
  expect(log).toEqual([]);
});

test('a lock and a sign-out remove all notifications except ringing calls', async () => {
  const { phase } = routed();
  phase('ready');
  const show = (identifier: string, data = {}) => void scheduleNotificationAsync({ identifier, content: { title: 'Mira', data } });
  const left = async () => (await getPresentedNotificationsAsync()).map(({ request }) => request.identifier);
  const steps: [phase: string, shown: string[]][] = [
    ['locked', ['aa:call:9', 'hidden']],
    ['ready', ['aa:call:9', 'hidden']],
    ['password_change', ['aa:call:9']],
    ['signed_out', ['aa:call:9']],
  ];
  show('aa:call:9', { tg_account: 'aa' });
  show('aa:3:1', { tg_account: 'aa' });
  show('ig-shop-1', { ig_key: 'shop' });
  show('unsent-1', { conversation_id: CHAT });
  // This notification is still being created when the lock comes.
  show('signed out by Telegram');
  for (const [next, shown] of steps) {
    phase(next);
    // Notifications that are created while the app is locked contain no names, so they stay.
    if (next === 'locked') show('hidden');
    await dismissNotificationAsync('none');
    expect(await left(), next).toEqual(shown);
  }
  await dismissNotificationAsync('aa:call:9');
});

test('the badge adds up the unread counts of every messenger, and a sign-out clears it', () => {
  const { phase, list, counts } = routed();
  phase('ready');
  list.set(3);
  counts.report([2, Number.NaN, -1]);
  phase('signed_out');
  expect(log).toEqual(['badge 3', 'badge 5', 'badge 0']);
  expect(badgeCount(-4, [1])).toBe(1);
});

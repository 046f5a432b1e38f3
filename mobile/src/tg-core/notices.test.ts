/*
 * Checks what the user sees of Telegram outside the chats: notifications, incoming calls and the
 * badge. Updates of a fake TDLib go through real clients and accounts into the attached listeners,
 * and a stub of the desktop bridge logs each notification that is shown or dismissed. The
 * listeners must be attached before an account is added, because the fake announces an account
 * only once. The log and the session are shared by the tests, so the log is emptied before each
 * test, and a test that locks the session must unlock it again.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { make, type Part } from '../../../standins/telegram/records';
import { createObservable } from '../core/store';
import { TgAccount } from './account';
import type { TgAccounts } from './accounts';
import { attachCalls, tgIncomingCall } from './call-notice';
import { attachNotifications, telegramBadge } from './notification-center';
import type * as td from './td';
import { TdClient } from './td-client';

const log: string[] = [];
beforeEach(() => {
  log.length = 0;
  vi.stubGlobal('tessarine', {
    notifications: {
      show: ({ id, title, body, silent, data }: Record<string, unknown>) =>
        log.push(`${id}: ${title} / ${body}${silent ? ' silently' : ''} ${JSON.stringify(data)}`),
      dismiss: (id: string) => log.push(`no ${id}`),
    },
  });
});

/** Accounts with a fake TDLib that the test controls. */
function telegram() {
  const open = new Map<string, TgAccount>();
  const listeners: ((account: TgAccount) => void)[] = [];
  const views = createObservable<readonly { key: string }[]>([]);
  // Every change of the map is published as a new list, which is how the listeners learn that an
  // account is gone.
  const publish = () => views.set([...open.keys()].map((key) => ({ key })));
  const accounts = {
    views,
    ready: () => [...open.values()].filter(({ isReady }) => isReady),
    signedOut: createObservable<string | null>(null),
    onOpen: (listener: (account: TgAccount) => void) => (listeners.push(listener), () => {}),
  } as unknown as TgAccounts;
  const asked: Record<string, unknown>[] = [];

  const add = (key: string, name: string) => {
    const client = new TdClient(1, (_id, json) => {
      const { '@extra': extra, ...request } = JSON.parse(json);
      asked.push(request);
      queueMicrotask(() => client.receive({ '@type': 'ok', '@extra': extra }));
    });
    const account = new TgAccount(key, client, async () => make('ok') as never);
    const tell = (update: td.AnyUpdate) => client.receive({ ...update });
    open.set(key, account);
    // The account is announced before its first update, so that the listeners see it become ready.
    for (const listener of listeners) listener(account);
    // The id comes first and user 1 follows, which makes `name` the account's own first name.
    // TDLib's JSON writes 64-bit integers as strings, hence '1'.
    tell(make('updateOption', { name: 'my_id', value: make('optionValueInteger', { value: '1' }) }));
    tell(make('updateUser', { user: make('user', { id: 1, first_name: name }) }));
    tell(make('updateUser', { user: make('user', { id: 7, first_name: 'Mira', last_name: 'Reed' }) }));
    tell(make('updateNewChat', { chat: make('chat', { id: -5, title: 'Family', type: make('chatTypeBasicGroup') }) }));
    // Comes after the users and the chat, so that their names are known once the account is ready.
    tell(make('updateAuthorizationState', { authorization_state: make('authorizationStateReady') }));
    publish();
    return { account, tell };
  };
  const remove = (key: string) => {
    open.delete(key);
    publish();
  };
  return { accounts, asked, add, remove };
}

const session = createObservable({ phase: 'ready' });

/**
 * An immediate runs after all pending microtasks, and so after the fake's answers and the steps
 * that wait for them.
 */
const settle = () => new Promise((resolve) => setImmediate(resolve));
const heard = async () => {
  await settle();
  return log.splice(0);
};
const message = (part: Part<'notificationTypeNewMessage'> = {}) =>
  make('notificationTypeNewMessage', {
    show_preview: true,
    message: make('message', {
      sender_id: make('messageSenderUser', { user_id: 7 }),
      content: make('messageText', { text: make('formattedText', { text: 'Tea?' }) }),
    }),
    ...part,
  });
/**
 * The group is always 3 in the chat -5, so notification 1 of the account aa gets the identifier
 * aa:3:1. `removed` lists notifications that the same update takes away.
 */
const group = (id: number, type: td.NotificationType, part: Part<'notification'> = {}, removed: number[] = []) =>
  make('updateNotificationGroup', {
    notification_group_id: 3,
    chat_id: -5,
    added_notifications: [make('notification', { id, type, ...part })],
    removed_notification_ids: removed,
  });

test('notifications are shown and removed by the updates of TDLib, and removed with their account', async () => {
  const { accounts, asked, add, remove } = telegram();
  attachNotifications(accounts, session);
  const { tell } = add('aa', 'Marcus');
  await settle();
  const options = asked.filter((request) => request['@type'] === 'setOption').map(({ name }) => name);
  expect(options).toEqual(['notification_group_count_max', 'notification_group_size_max']);

  tell(group(1, message()));
  // One update replaces notification 1 with 2. The old one is dismissed first, and without a
  // preview the text names neither the sender nor the message.
  tell(group(2, message({ show_preview: false }), { is_silent: true }, [1]));
  const data = '{"tg_account":"aa","tg_chat":-5}';
  expect(await heard()).toEqual([`aa:3:1: Family / Mira: Tea? ${data}`, 'no aa:3:1', `aa:3:2: Family / New message silently ${data}`]);

  const other = add('ab', 'Office');
  other.tell(group(1, make('notificationTypeNewSecretChat')));
  // Two accounts are ready now, so the title also names the one that got the message. A
  // notification id is unique only within its account, as both accounts have a 3:1.
  expect(await heard()).toEqual(['ab:3:1: Family · Telegram · Office / New secret chat {"tg_account":"ab","tg_chat":-5}']);

  // Notification 4 may still be on its way when the account is removed, so the test checks only
  // that it is dismissed, not whether it was shown. Notification 1 was already dismissed and must
  // not be dismissed again.
  tell(group(4, message()));
  remove('aa');
  tell(group(5, message()));
  const left = await heard();
  expect(new Set(left.filter((line) => line.startsWith('no ')))).toEqual(new Set(['no aa:3:2', 'no aa:3:4']));
  // An update that arrives after the removal must not show anything.
  expect(left.join()).not.toContain('aa:3:5');
  remove('ab');
  await settle();
});

test('a notification of a locked app contains neither the sender nor the text', async () => {
  const { accounts, add } = telegram();
  const stop = attachNotifications(accounts, session);
  const { tell } = add('aa', 'Marcus');
  session.set({ phase: 'locked' });
  tell(group(2, message()));
  const data = '{"tg_account":"aa","tg_chat":-5}';
  // The chat's title is replaced as well, although the update itself allows a preview. The data
  // still names the chat.
  expect(await heard()).toEqual([`aa:3:2: Telegram / New message ${data}`]);
  // Notifications that arrive after the unlock have their full text again, while the one shown
  // before is not rewritten.
  session.set({ phase: 'ready' });
  tell(group(3, message()));
  expect(await heard()).toEqual([`aa:3:3: Family / Mira: Tea? ${data}`]);
  stop();
});

test('an incoming call shows one notification, which is removed when the call ends', async () => {
  const { accounts, asked, add } = telegram();
  attachNotifications(accounts, session);
  attachCalls(accounts);
  const { account, tell } = add('aa', 'Marcus');
  const ring = (state: td.CallState, part: Part<'call'> = {}) =>
    tell(make('updateCall', { call: make('call', { id: 9, user_id: 7, state, ...part }) }));
  const pending = make('callStatePending');
  await heard();
  // An outgoing call is pending too, but must not ring.
  ring(pending, { id: 8, is_outgoing: true });
  ring(pending);
  ring(pending);
  // TDLib also reports the call as a notification, which must not appear beside the one made from
  // the call's own update.
  tell({ ...group(1, make('notificationTypeNewCall')), chat_id: 7 });
  expect(await heard()).toEqual(['aa:call:9: Mira Reed / Telegram call {"tg_account":"aa","tg_chat":7}']);
  expect(tgIncomingCall.get()).toMatchObject({ account: 'aa', callId: 9, userId: 7, name: 'Mira Reed', video: false });

  tgIncomingCall.get()!.onPhone();
  // The call still rings, but a further update must not bring back the notification or the banner.
  ring(pending);
  expect([await heard(), tgIncomingCall.get()]).toEqual([['no aa:call:9'], null]);

  ring(pending, { id: 10, is_video: true });
  // Leaves only the requests that declining the call makes.
  asked.length = 0;
  const declined = tgIncomingCall.get()!.decline();
  // The banner goes at once, before TDLib has answered.
  expect(tgIncomingCall.get()).toBeNull();
  await declined;
  expect(asked).toEqual([
    { '@type': 'discardCall', call_id: 10, is_disconnected: false, invite_link: '', duration: 0, is_video: true, connection_id: '0' },
  ]);

  // Two calls ring. The first one's notification is removed although the banner shows the second.
  await heard();
  ring(pending, { id: 11 });
  ring(pending, { id: 12 });
  ring(make('callStateDiscarded'), { id: 11 });
  expect([(await heard()).at(-1), tgIncomingCall.get()?.callId]).toEqual(['no aa:call:11', 12]);
  // A closed client can't report the end of call 12, so closing must clear the banner itself.
  account.client.close();
  expect(tgIncomingCall.get()).toBeNull();
});

test('the badge counts the unread chats of each account that are not muted', () => {
  const { accounts, add, remove } = telegram();
  const told: (readonly number[])[] = [];
  const stop = telegramBadge(accounts, (counts) => told.push(counts));
  const { tell } = add('aa', 'Marcus');
  tell(make('updateUnreadChatCount', { chat_list: make('chatListMain'), unread_unmuted_count: 4 }));
  remove('aa');
  // Repeated counts are skipped, as only the changes matter. The fallback 'none' keeps the first
  // entry, because an empty list also becomes an empty string. The list is empty without accounts,
  // [0] for a new account, [4] after the update and empty again after the removal.
  expect(told.filter((counts, at) => String(counts) !== String(told[at - 1] ?? 'none'))).toEqual([[], [0], [4], []]);
  stop();
  add('ab', 'Office');
  // The new account would have added a count if the badge were still following the accounts.
  expect(told.at(-1)).toEqual([]);
});

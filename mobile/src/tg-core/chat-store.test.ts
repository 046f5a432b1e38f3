import { expect, test, vi } from 'vitest';
import { make, type Part } from '../../../standins/telegram/records';
import { chatList, ChatStore, listKey, MUTE_FOREVER } from './chat-store';
import { CoreStore } from './core-store';
import type * as td from './td';
import { TdError } from './td-error';

const position = (order: string, list: td.ChatList = make('chatListMain'), is_pinned = false) =>
  make('chatPosition', { list, order, is_pinned });
const privately = (user_id: number) => make('chatTypePrivate', { user_id });
const byUser = (user_id: number) => make('messageSenderUser', { user_id });
const text = (words: string, part: Part<'message'> = {}) =>
  make('message', { content: make('messageText', { text: make('formattedText', { text: words }) }), ...part });

function account(answer: (request: td.Request) => object | Promise<object> = () => make('ok')) {
  const asked: td.Request[] = [];
  const invoke = async (request: td.Request) => {
    asked.push(request);
    return answer(request) as never;
  };
  const core = new CoreStore();
  const store = new ChatStore({ key: 'aa', client: { invoke } as never, core });
  const apply = (update: td.AnyUpdate) => {
    core.apply(update);
    store.apply(update);
  };
  const add = (id: number, part: Part<'chat'> = {}) =>
    apply(make('updateNewChat', { chat: make('chat', { id, title: `chat ${id}`, type: privately(id), ...part }) }));
  const user = (id: number, first_name: string, part: Part<'user'> = {}) =>
    apply(make('updateUser', { user: make('user', { id, first_name, type: make('userTypeRegular'), ...part }) }));
  return { store, apply, add, user, asked, titles: (list = 'main') => store.rows(list).map(({ title }) => title) };
}

test('chats are sorted by the positions from TDLib', () => {
  const { store, add, apply, titles } = account();
  const archive = make('chatListArchive');
  const folder = make('chatListFolder', { chat_folder_id: 7 });
  add(1, { positions: [position('9007199254740993')] });
  add(2, { positions: [position('9007199254740992'), position('5', folder)] });
  add(3, { positions: [position('9007199254740994', undefined, true)] });
  add(4, { positions: [position('9007199254740992')] });
  add(5);
  expect([titles(), titles('folder:7'), titles('archive')]).toEqual([['chat 3', 'chat 1', 'chat 2', 'chat 4'], ['chat 2'], []]);
  expect(store.rows('main')[0]).toMatchObject({ pinned: true, order: '9007199254740994' });

  apply(make('updateChatPosition', { chat_id: 2, position: position('0') }));
  apply(make('updateChatPosition', { chat_id: 1, position: position('1') }));
  apply(make('updateChatPosition', { chat_id: 3, position: position('8', archive) }));
  apply(make('updateChatLastMessage', { chat_id: 5, last_message: text('new'), positions: [position('99999999999999999')] }));
  apply(make('updateChatPosition', { chat_id: 6, position: position('9') }));
  expect([titles(), titles('folder:7'), titles('archive')]).toEqual([['chat 5', 'chat 3', 'chat 4', 'chat 1'], ['chat 2'], ['chat 3']]);
  for (const list of [make('chatListMain'), archive, folder]) expect(chatList(listKey(list))).toEqual(list);
});

test('only changed chats get new rows, and a batch of updates notifies once', async () => {
  const { store, add, apply, user } = account();
  user(7, 'Ann');
  for (const id of [1, 2, 3]) add(id, { positions: [position(String(id))], last_message: text('hi', { sender_id: byUser(7) }) });
  add(4, { type: make('chatTypeBasicGroup'), positions: [position('4')], last_message: text('hi', { sender_id: byUser(7) }) });
  const told = vi.fn();
  store.revision.subscribe(told);
  await Promise.resolve();
  expect(told).toHaveBeenCalledTimes(1);
  const before = store.rows('main');
  expect(before[0]!.preview).toMatchObject({ sender: 'Ann', text: 'hi' });

  user(8, 'Nobody here');
  apply(make('updateUserStatus', { user_id: 7 }));
  await Promise.resolve();
  expect([told.mock.calls.length, store.rows('main') === before]).toEqual([1, true]);

  apply(make('updateChatReadInbox', { chat_id: 2, unread_count: 5 }));
  user(7, 'Anna');
  await Promise.resolve();
  const after = store.rows('main');
  expect(after.map((row, at) => row === before[at])).toEqual([false, true, false, true]);
  expect([told.mock.calls.length, after[0]!.preview!.sender, after[2]!.unread]).toEqual([2, 'Anna', 5]);
  expect(store.row(2)).toBe(after[2]);
});

test('a row has the kind, the mute setting and the draft of its chat', () => {
  const { store, add, apply, user } = account();
  apply(make('updateOption', { name: 'my_id', value: make('optionValueInteger', { value: '1' }) }));
  user(2, 'Bot', { type: make('userTypeBot') });
  const supergroup = (is_channel: boolean) => make('chatTypeSupergroup', { is_channel });
  const kinds = [
    privately(1),
    privately(2),
    privately(3),
    make('chatTypeSecret'),
    make('chatTypeBasicGroup'),
    supergroup(false),
    supergroup(true),
  ];
  kinds.forEach((type, at) => add(at + 1, { type }));
  expect(kinds.map((_, at) => store.kind(at + 1))).toEqual(['saved', 'bot', 'private', 'secret', 'group', 'supergroup', 'channel']);
  expect([store.kind(99), store.row(99)]).toEqual([null, null]);

  // A channel's own posts show no sender, and a chat's own mute setting overrides the default.
  const post = text('post', { sender_id: make('messageSenderChat', { chat_id: 7 }), date: 5 });
  apply(make('updateChatLastMessage', { chat_id: 7, last_message: post }));
  apply(
    make('updateScopeNotificationSettings', {
      scope: make('notificationSettingsScopeChannelChats'),
      notification_settings: make('scopeNotificationSettings', { mute_for: 9 }),
    }),
  );
  const settings = (use_default_mute_for: boolean, mute_for = 0) => make('chatNotificationSettings', { use_default_mute_for, mute_for });
  const muted = (notification_settings: td.chatNotificationSettings) => {
    apply(make('updateChatNotificationSettings', { chat_id: 7, notification_settings }));
    return store.row(7)!.muted;
  };
  expect([muted(settings(true)), muted(settings(false)), muted(settings(false, 5))]).toEqual([true, false, true]);
  expect(store.row(7)).toMatchObject({ preview: { text: 'post', sender: null }, time: 5, order: '0' });

  const draft = (words: string) =>
    make('draftMessage', { date: 8, content: make('draftMessageContentText', { text: make('formattedText', { text: words }) }) });
  const drafted = (draft_message?: td.draftMessage) => {
    apply(make('updateChatDraftMessage', { chat_id: 7, ...(draft_message && { draft_message }) }));
    const { draft: words, time } = store.row(7)!;
    return [words, time];
  };
  expect([drafted(draft(' a\n b ')), drafted(draft(' \n')), drafted()]).toEqual([
    ['a b', 8],
    [null, 8],
    [null, 5],
  ]);
});

test('a row shows the delivery state of our last message', () => {
  const { store, add } = account();
  const states = [
    [{ id: 5, sending_state: make('messageSendingStatePending') }, 'pending'],
    [{ id: 5, sending_state: make('messageSendingStateFailed') }, 'failed'],
    [{ id: 5 }, 'read'],
    [{ id: 6 }, 'sent'],
    [{ id: 6, is_outgoing: false }, 'none'],
  ] as const;
  for (const [part, outgoing] of states) {
    add(1, { last_read_outbox_message_id: 5, last_message: text('x', { is_outgoing: true, ...part }) });
    expect(store.row(1)!.outgoing).toBe(outgoing);
  }
});

test('each page of a chat list is requested once, until TDLib has no more', async () => {
  let failure: TdError | null = null;
  const { store, asked } = account(async () => {
    if (failure) throw failure;
    return make('ok');
  });
  expect(await Promise.all([store.loadMore('main'), store.loadMore('main'), store.loadMore('folder:3', 9)])).toEqual([true, true, true]);
  expect(asked).toEqual([
    { '@type': 'loadChats', chat_list: { '@type': 'chatListMain' }, limit: 50 },
    { '@type': 'loadChats', chat_list: { '@type': 'chatListFolder', chat_folder_id: 3 }, limit: 9 },
  ]);
  failure = new TdError(500, 'x', 'loadChats');
  await expect(store.loadMore('main')).rejects.toBe(failure);
  failure = new TdError(404, 'x', 'loadChats');
  expect([await store.loadMore('main'), await store.loadMore('main'), asked.length]).toEqual([false, false, 4]);
});

test('muting a chat and marking it as read send what TDLib requires', async () => {
  const { store, add, apply, asked } = account();
  add(1, { notification_settings: make('chatNotificationSettings', { use_default_mute_for: true, sound_id: '5' }) });
  await store.markRead(1);
  for (const nothing of [store.setMuted(2, 5), store.markRead(2)]) await nothing;
  expect(asked).toEqual([]);
  await store.setMuted(1, MUTE_FOREVER);
  expect(asked.pop()).toMatchObject({ notification_settings: { use_default_mute_for: false, mute_for: MUTE_FOREVER, sound_id: '5' } });
  add(1, { is_marked_as_unread: true, last_message: text('x', { id: 8 }), unread_mention_count: 1 });
  await store.markRead(1);
  expect(asked.map((request) => request['@type'])).toEqual(['toggleChatIsMarkedAsUnread', 'viewMessages', 'readAllChatMentions']);
  expect(asked[1]).toMatchObject({ message_ids: [8], force_read: true });

  const counts = { unread_count: 4, unread_unmuted_count: 3 };
  apply(make('updateUnreadChatCount', { chat_list: make('chatListMain'), ...counts }));
  apply(make('updateUnreadChatCount', { chat_list: make('chatListArchive') }));
  expect(store.unread.get()).toEqual({ total: 4, unmuted: 3 });
});

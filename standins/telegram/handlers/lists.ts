/*
 * Answers requests about chats, chat lists, contacts, options and reading. Chats, users and
 * folders live in the client's world, while the session remembers which chats a list has already
 * sent, which chats are open and which options were given. Handlers that change a chat look it up
 * first, change the stored record and then emit updates, so the updates carry the new values. The
 * session's set of open chats, kept by opening and closing, decides whether viewing messages has
 * any effect.
 */
import type * as td from '../../../mobile/src/tg-core/td';
import { announceChat, chatOf, lastOf, listName, positionsOf, setUnread, tellLast, tellPlaces, tellUnread, withdraw } from '../chats';
import type { Client } from '../client';
import { addPrivate } from '../demo/chats';
import { make, ok } from '../records';
import { Refusal } from '../refusal';
import { startTimers } from '../timers';
import { readTopic } from '../topics';
import { type Chat, type World, findMessage, wholeMessage } from '../world';
import type { Handlers } from './handler';

/** A chat as `getChat` returns it, with its last message and its positions. */
export function wholeChat(world: World, chat: Chat): td.chat {
  // The key is left out for a chat without messages instead of being sent as undefined. The
  // positions are worked out for each call and come last, so they win over any in the record.
  const last_message = lastOf(chat);
  return make('chat', { ...chat.record, ...(last_message && { last_message }), positions: positionsOf(world, chat) });
}

/**
 * A chat without a position in the list gets order 0, which load takes as "not in this list".
 * Orders are compared as bigint because a 64-bit order can be larger than a number holds exactly.
 */
const orderIn = (world: World, chat: Chat, list: string): bigint =>
  BigInt(positionsOf(world, chat).find((position) => listName(position.list) === list)?.order ?? 0);

/** Sends the next chats of a list, the newest first. */
function load(client: Client, list: string, limit: number): void {
  const { session, world } = client;
  // The set belongs to the session and the list, so repeated calls page through the list. With
  // five chats and a limit of 2, the calls send 2, 2 and 1 chats, and the fourth is refused.
  const listed = session.listed.get(list) ?? new Set();
  session.listed.set(list, listed);
  // Chats with the same order are sorted by the higher id first, which keeps the pages stable. The
  // comparator returns plain signs because a sort can't use a bigint difference.
  const next = [...world.chats.values()]
    .filter(({ record }) => !listed.has(record.id))
    .map((chat) => ({ chat, order: orderIn(world, chat, list) }))
    .filter(({ order }) => order > 0n)
    .sort((one, other) => (one.order === other.order ? other.chat.record.id - one.chat.record.id : one.order < other.order ? 1 : -1))
    .slice(0, limit);
  // The refusal tells the caller that the list has no more chats. An empty list gives it on the
  // first call.
  if (next.length === 0) throw new Refusal(404, 'Not Found');
  for (const { chat } of next) {
    listed.add(chat.record.id);
    tellLast(client, chat);
    if (chat.record.draft_message)
      client.emit('updateChatDraftMessage', {
        chat_id: chat.record.id,
        draft_message: chat.record.draft_message,
        positions: positionsOf(world, chat),
      });
  }
}

export const listHandlers: Handlers = {
  loadChats(client, { chat_list, limit = 0 }) {
    // A request without a limit falls back to 0 and is refused here too.
    if (limit <= 0) throw new Refusal(400, 'Parameter limit must be positive');
    load(client, listName(chat_list), limit);
    return ok;
  },

  getChat(client, { chat_id }) {
    const chat = chatOf(client, chat_id);
    announceChat(client, chat.record.id);
    return wholeChat(client.world, chat);
  },

  toggleChatIsPinned(client, { chat_id, chat_list, is_pinned }) {
    const chat = chatOf(client, chat_id);
    const list = listName(chat_list);
    // The new pin is one above the highest pin in this list over all chats: pins 1 and 3 give 4,
    // and the first pin is 1. Pinning a pinned chat again also raises it, because its own pin is
    // counted.
    if (is_pinned) chat.pins[list] = Math.max(0, ...[...client.world.chats.values()].map(({ pins }) => pins[list] ?? 0)) + 1;
    else delete chat.pins[list];
    tellPlaces(client, chat);
    return ok;
  },

  addChatToList(client, { chat_id, chat_list }) {
    const chat = chatOf(client, chat_id);
    // The positions must be read before the chat changes, since tellPlaces gets them next to the
    // changed chat.
    const before = positionsOf(client.world, chat);
    if (chat_list?.['@type'] === 'chatListFolder') {
      const folder = client.world.folders.find(({ id }) => id === chat_list.chat_folder_id);
      if (!folder) throw new Refusal(400, 'Chat folder not found');
      // Adding a chat twice leaves one entry in the folder. Its home and its pins stay as they
      // are.
      if (!folder.chats.includes(chat.record.id)) folder.chats.push(chat.record.id);
    } else {
      if (chat_list?.['@type'] === 'chatListArchive' && chat.record.id === client.world.me)
        throw new Refusal(400, "Chat can't be archived");
      // The home is a single value, so a chat can't be in the main list and the archive at once. A
      // missing list counts as the main one.
      chat.home = chat_list?.['@type'] === 'chatListArchive' ? 'archive' : 'main';
      // Moving the chat drops its pins in every list, not just in the one it leaves.
      chat.pins = {};
    }
    tellPlaces(client, chat, before);
    tellUnread(client);
    return ok;
  },

  toggleChatIsMarkedAsUnread(client, { chat_id, is_marked_as_unread = false }) {
    const { record } = chatOf(client, chat_id);
    record.is_marked_as_unread = is_marked_as_unread;
    client.emit('updateChatIsMarkedAsUnread', { chat_id: record.id, is_marked_as_unread });
    tellUnread(client);
    return ok;
  },

  readAllChatMentions(client, { chat_id }) {
    const chat = chatOf(client, chat_id);
    for (const message of chat.messages) delete message.contains_unread_mention;
    chat.record.unread_mention_count = 0;
    client.emit('updateChatUnreadMentionCount', { chat_id: chat.record.id, unread_mention_count: 0 });
    return ok;
  },

  setChatNotificationSettings(client, { chat_id, notification_settings }) {
    const { record } = chatOf(client, chat_id);
    if (record.id === client.world.me) throw new Refusal(400, "Notification settings of the Saved Messages chat can't be changed");
    record.notification_settings = make('chatNotificationSettings', { ...notification_settings });
    client.emit('updateChatNotificationSettings', { chat_id: record.id, notification_settings: record.notification_settings });
    tellUnread(client);
    return ok;
  },

  getContacts({ world }) {
    const user_ids = [...world.users.values()].filter(({ is_contact }) => is_contact).map(({ id }) => id);
    return make('users', { total_count: user_ids.length, user_ids });
  },

  getUser({ world }, { user_id }) {
    const user = world.users.get(user_id ?? 0);
    if (!user) throw new Refusal(400, 'User not found');
    return user;
  },

  createPrivateChat(client, { user_id = 0 }) {
    const { world } = client;
    if (!world.users.has(user_id)) throw new Refusal(400, 'User not found');
    // A private chat has the id of its user, so an existing chat is found by user_id and a new one
    // is added only when there is none.
    const chat = world.chats.get(user_id) ?? addPrivate(world, user_id);
    announceChat(client, user_id);
    return wholeChat(world, chat);
  },

  setOption(client, { name = '', value }) {
    // Some option values, such as the empty one, have no value field. They are stored as
    // undefined.
    const given = value && 'value' in value ? value.value : undefined;
    // The option is stored in any state, but the update goes out only once the client is ready.
    client.session.options.set(name, given);
    if (client.isReady) client.emit('updateOption', { name, value: value ?? make('optionValueEmpty') });
    return ok;
  },

  openChat(client, { chat_id }) {
    const chat = chatOf(client, chat_id);
    client.session.open.add(chat.record.id);
    return ok;
  },
  closeChat(client, { chat_id }) {
    client.session.open.delete(chatOf(client, chat_id).record.id);
    return ok;
  },

  viewMessages(client, { chat_id, message_ids = [], force_read }) {
    const chat = chatOf(client, chat_id);
    const { record } = chat;
    // Messages count as viewed only while this session has the chat open, unless the caller forces
    // it. Otherwise the request succeeds without any effect.
    if (!force_read && !client.session.open.has(record.id)) return ok;
    // Ids without a message add an empty array, which flatMap drops.
    const seen = message_ids.flatMap((id) => findMessage(chat, id) ?? []);
    for (const message of seen)
      if (message.contains_unread_mention) {
        // The mark goes together with the count, so viewing the same message again doesn't lower
        // the count twice. The update reads the count after it was lowered.
        delete message.contains_unread_mention;
        record.unread_mention_count--;
        const { unread_mention_count } = record;
        client.emit('updateMessageMentionRead', { chat_id: record.id, message_id: message.id, unread_mention_count });
      }
    // With no message found this is 0, so the read mark can't move. The mark only goes forward: at
    // 7, seeing 5 and 9 moves it to 9, while seeing just 5 leaves it.
    const last = Math.max(0, ...seen.map(({ id }) => id));
    readTopic(client, chat, seen);
    // In a forum, unread messages are counted in each topic.
    if (last > record.last_read_inbox_message_id && !chat.topics) setUnread(client, chat, last);
    // This covers every message up to the newest one seen, not just the ids in the request.
    withdraw(client, chat, (message) => message <= last);
    startTimers(client, chat, seen);
    return ok;
  },

  getChatPinnedMessage(client, { chat_id }) {
    // New messages are appended, so searching from the end finds the latest pinned one.
    const pinned = chatOf(client, chat_id).messages.findLast(({ is_pinned }) => is_pinned);
    if (!pinned) throw new Refusal(404, 'Not Found');
    return wholeMessage(pinned);
  },
};

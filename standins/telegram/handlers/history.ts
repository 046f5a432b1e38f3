import type * as td from '../../../mobile/src/tg-core/td';
import { announceChat, chatOf, listName, positionsOf } from '../chats';
import type { Client } from '../client';
import { make, ok } from '../records';
import { Refusal } from '../refusal';
import { isIn } from '../topics';
import { type Chat, type Message, findMessage, indexUpTo, wholeMessage } from '../world';
import type { Handlers } from './handler';

const MOST = 100;

/** The messages before `from`, the newest first. An `offset` of -1 includes `from` itself, and a lower one also newer messages. */
export function pageOf(messages: readonly Message[], from: number, offset: number, limit: number): td.messages {
  if (limit <= 0) throw new Refusal(400, 'Parameter limit must be positive');
  const anchor = from ? indexUpTo(messages, from - 1) : messages.length - 1;
  const end = Math.min(anchor - offset, messages.length - 1);
  const page = messages.slice(Math.max(0, end - Math.min(limit, MOST) + 1), end + 1).toReversed();
  return make('messages', { total_count: messages.length, messages: page.map(wholeMessage) });
}

export const messageOf = (client: Client, chat_id: number | undefined, message_id: number | undefined): Message => {
  const found = findMessage(chatOf(client, chat_id), message_id ?? 0);
  if (!found) throw new Refusal(404, 'Not Found');
  return found;
};

/** The text of a message that a search looks at. */
const wordsOf = ({ content }: Message): string => {
  const { text, caption, document, audio, poll, venue } = content as Partial<{
    text: td.formattedText;
    caption: td.formattedText;
    document: td.document;
    audio: td.audio;
    poll: td.poll;
    venue: td.venue;
  }>;
  return [text?.text, caption?.text, document?.file_name, audio?.title, audio?.performer, poll?.question.text, venue?.title]
    .join(' ')
    .toLowerCase();
};

const FILTERS: Readonly<Record<string, RegExp>> = {
  searchMessagesFilterPhoto: /^messagePhoto$/,
  searchMessagesFilterVideo: /^messageVideo$/,
  searchMessagesFilterPhotoAndVideo: /^message(Photo|Video)$/,
  searchMessagesFilterDocument: /^messageDocument$/,
  searchMessagesFilterAudio: /^messageAudio$/,
  searchMessagesFilterAnimation: /^messageAnimation$/,
  searchMessagesFilterVoiceNote: /^messageVoiceNote$/,
  searchMessagesFilterVideoNote: /^messageVideoNote$/,
  searchMessagesFilterVoiceAndVideoNote: /^message(Voice|Video)Note$/,
  searchMessagesFilterPoll: /^messagePoll$/,
};

function fits(message: Message, query: string, filter: td.SearchMessagesFilter | null | undefined): boolean {
  const type = filter?.['@type'] ?? 'searchMessagesFilterEmpty';
  if (type === 'searchMessagesFilterPinned' && !message.is_pinned) return false;
  if (type === 'searchMessagesFilterFailedToSend' && message.sending_state?.['@type'] !== 'messageSendingStateFailed') return false;
  if (type === 'searchMessagesFilterUnreadMention' && !message.contains_unread_mention) return false;
  if (type === 'searchMessagesFilterUrl' && !/https?:/.test(wordsOf(message))) return false;
  return (FILTERS[type]?.test(message.content['@type']) ?? true) && wordsOf(message).includes(query.toLowerCase());
}

/** Returns a page of the found messages, the newest first. `offset` is the number of messages on the pages before it. */
function foundPage(client: Client, found: Message[], offset = '', limit = MOST): td.foundMessages {
  found.sort((one, other) => other.date - one.date || other.id - one.id);
  const from = Number(offset) || 0;
  const page = found.slice(from, from + limit);
  for (const { chat_id } of page) announceChat(client, chat_id);
  const next = from + page.length;
  return make('foundMessages', {
    total_count: found.length,
    messages: page.map(wholeMessage),
    next_offset: next < found.length ? String(next) : '',
  });
}

const titled = (client: Client, query: string, chats: readonly Chat[], limit = MOST): td.chats => {
  const wanted = query.toLowerCase().replace(/^@/, '');
  const { world } = client;
  const found = chats.filter(({ record }) => {
    const { type } = record;
    const owner =
      'user_id' in type ? world.users.get(type.user_id) : 'supergroup_id' in type ? world.supergroups.get(type.supergroup_id) : undefined;
    const names = [record.title, ...(owner?.usernames?.active_usernames ?? [])];
    return names.some((name) =>
      name
        .toLowerCase()
        .split(' ')
        .concat(name.toLowerCase())
        .some((word) => word.startsWith(wanted)),
    );
  });
  const chat_ids = found.slice(0, limit).map(({ record }) => record.id);
  for (const id of chat_ids) announceChat(client, id);
  return make('chats', { total_count: found.length, chat_ids });
};
const own = ({ world }: Client): Chat[] =>
  [...world.chats.values()]
    .filter(({ home }) => home)
    .sort((one, other) => (other.messages.at(-1)?.date ?? 0) - (one.messages.at(-1)?.date ?? 0));

export const historyHandlers: Handlers = {
  getChatHistory(client, { chat_id, from_message_id = 0, offset = 0, limit = 0 }) {
    const { session } = client;
    const chat = chatOf(client, chat_id);
    const isFirst = !session.read.has(chat.record.id);
    session.read.add(chat.record.id);
    // At the first request TDLib has only the chat's last message.
    const most = isFirst && from_message_id === 0 ? 1 : session.pageSize || MOST;
    // Newer and older messages are limited separately, so that the page always contains the message that was asked for.
    const newer = Math.min(-offset, most + 1);
    return pageOf(chat.messages, from_message_id, -newer, newer + Math.min(limit + offset, most));
  },

  getMessage: (client, { chat_id, message_id }) => wholeMessage(messageOf(client, chat_id, message_id)),

  getMessageProperties(client, { chat_id, message_id }) {
    const chat = chatOf(client, chat_id);
    const message = messageOf(client, chat_id, message_id);
    const type = message.content['@type'];
    const isMine = message.is_outgoing ?? false;
    const isSent = !message.sending_state;
    const isProtected = chat.record.has_protected_content;
    const isSecret = chat.record.type['@type'] === 'chatTypeSecret';
    const isPrivate = chat.record.type['@type'] === 'chatTypePrivate';
    const isService =
      !/^message(Text|Photo|Video|VideoNote|VoiceNote|Animation|Audio|Document|Sticker|AnimatedEmoji|Dice|Poll|Location|LiveLocation|Venue|Contact|Checklist|RichMessage|Game|Invoice|PaidMedia|Story)$/.test(
        type,
      );
    const canAct = isSent && !isService;
    const supergroup =
      chat.record.type['@type'] === 'chatTypeSupergroup' ? client.world.supergroups.get(chat.record.type.supergroup_id) : undefined;
    const rules = isMine || supergroup?.status['@type'] === 'chatMemberStatusCreator';
    return make('messageProperties', {
      can_be_copied: canAct && !isProtected,
      can_be_copied_to_secret_chat: canAct && !isProtected && !/Poll|Checklist|Game|Invoice|PaidMedia|Story|RichMessage/.test(type),
      can_be_deleted_only_for_self: !supergroup,
      can_be_deleted_for_all_users: rules || isPrivate || isSecret,
      can_be_edited:
        canAct && rules && /Text|Photo|Video$|Animation|Audio|Document|VoiceNote|RichMessage|Poll|LiveLocation/.test(type) && !isSecret,
      can_be_forwarded: canAct && !isProtected && !isSecret,
      can_be_pinned: canAct && !isSecret && (!supergroup || rules),
      can_be_replied: isSent && (!supergroup?.is_channel || rules),
      can_be_replied_in_another_chat: canAct && !isSecret && !isProtected,
      can_be_saved: !isProtected,
      can_edit_scheduling_state: message.scheduling_state !== undefined,
      can_get_link: isSent && supergroup !== undefined,
      can_get_message_thread: message.interaction_info?.reply_info !== undefined,
      can_get_viewers: isMine && isSent && !isPrivate && !isSecret,
      can_report_chat: !isMine && !isPrivate,
      can_mark_tasks_as_done: type === 'messageChecklist',
    });
  },

  searchChats: (client, { query = '', limit }) => titled(client, query, own(client), limit),
  searchChatsOnServer: (client, { query = '', limit }) => titled(client, query, own(client), limit),
  searchPublicChats(client, { query = '' }) {
    const strangers = [...client.world.chats.values()].filter(({ home, record: { type } }) => {
      if (home || query.length < 4) return false;
      return type['@type'] === 'chatTypeSupergroup' && client.world.supergroups.get(type.supergroup_id)!.usernames !== undefined;
    });
    return titled(client, query, strangers);
  },

  searchMessages(client, { chat_list, query = '', offset, limit, filter }) {
    const list = chat_list && listName(chat_list);
    const chats = own(client).filter((chat) => {
      if (chat.record.type['@type'] === 'chatTypeSecret') return false;
      return !list || positionsOf(client.world, chat).some((position) => listName(position.list) === list);
    });
    return foundPage(
      client,
      chats.flatMap(({ messages }) => messages.filter((message) => fits(message, query, filter))),
      offset,
      limit,
    );
  },

  searchChatMessages(client, { chat_id, topic_id, query = '', sender_id, from_message_id = 0, limit = MOST, filter }) {
    const chat = chatOf(client, chat_id);
    if (query && chat.record.type['@type'] === 'chatTypeSecret')
      throw new Refusal(400, "The method can't be used to search for messages in secret chats");
    const same = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);
    const topic = topic_id?.['@type'] === 'messageTopicForum' ? topic_id.forum_topic_id : 0;
    const forumTopic = chat.topics?.find(({ info }) => info.forum_topic_id === topic);
    const found = chat.messages.filter(
      (message) =>
        fits(message, query, filter) &&
        (!sender_id || same(message.sender_id, sender_id)) &&
        (!topic_id || (forumTopic ? isIn(forumTopic)(message) : same(message.topic_id, topic_id))),
    );
    const older = found.filter(({ id }) => from_message_id === 0 || id < from_message_id).toReversed();
    const page = older.slice(0, limit);
    return make('foundChatMessages', {
      total_count: found.length,
      messages: page.map(wholeMessage),
      next_from_message_id: older.length > page.length ? page.at(-1)!.id : 0,
    });
  },

  searchSecretMessages(client, { chat_id = 0, query = '', offset, limit, filter }) {
    const chats = own(client).filter(({ record }) => record.type['@type'] === 'chatTypeSecret' && (chat_id === 0 || record.id === chat_id));
    return foundPage(
      client,
      chats.flatMap(({ messages }) => messages.filter((message) => fits(message, query, filter))),
      offset,
      limit,
    );
  },

  searchCallMessages(client, { offset, limit, only_missed }) {
    const calls = own(client).flatMap(({ messages }) =>
      messages.filter(({ content }) => {
        if (content['@type'] === 'messageGroupCall') return !only_missed || content.was_missed;
        if (content['@type'] !== 'messageCall') return false;
        return !only_missed || content.discard_reason['@type'] === 'callDiscardReasonMissed';
      }),
    );
    return foundPage(client, calls, offset, limit);
  },

  getChatSponsoredMessages(client, { chat_id }) {
    if (!chatOf(client, chat_id).info?.supergroup?.can_have_sponsored_messages) return make('sponsoredMessages');
    const said = 'Boots that have already been walked in. By somebody patient.';
    return make('sponsoredMessages', {
      messages: [
        make('sponsoredMessage', {
          message_id: 1,
          content: make('messageText', { text: make('formattedText', { text: said }) }),
          sponsor: make('advertisementSponsor', { url: 'https://boots.example/', info: 'The Second Pair Ltd.' }),
          title: 'The Second Pair',
          button_text: 'Look at the boots',
        }),
      ],
    });
  },
  clickChatSponsoredMessage(client, { chat_id }) {
    chatOf(client, chat_id);
    return ok;
  },
};

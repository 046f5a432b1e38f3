import { announceChat, chatOf } from '../chats';
import type { Client } from '../client';
import { make } from '../records';
import { Refusal } from '../refusal';
import { isIn, tellTopic, topicRecord } from '../topics';
import { supergroupChatId } from '../demo/chats';
import { everyBlock } from '../demo/rich';
import { type Chat, type Topic, wholeMessage } from '../world';
import type { Handlers } from './handler';
import { messageOf, pageOf } from './history';

const everybody = make('giftSettings', { accepted_gift_types: make('acceptedGiftTypes', { unlimited_gifts: true }) });

function forumTopic(client: Client, chat_id: number | undefined, id: number | undefined): { chat: Chat; topic: Topic } {
  const chat = chatOf(client, chat_id);
  const topic = chat.topics?.find(({ info }) => info.forum_topic_id === id);
  if (!topic) throw new Refusal(404, 'Not Found');
  return { chat, topic };
}

export const infoHandlers: Handlers = {
  getUserFullInfo({ world }, { user_id = 0 }) {
    if (!world.users.has(user_id)) throw new Refusal(400, 'User not found');
    const info = world.users.get(user_id)!.type['@type'] === 'userTypeRegular' ? { can_be_called: true, supports_video_calls: true } : {};
    return make('userFullInfo', { gift_settings: everybody, ...info, ...world.userInfo.get(user_id) });
  },
  getSupergroupFullInfo(client, { supergroup_id = 0 }) {
    const { info } = chatOf(client, supergroupChatId(supergroup_id));
    const { member_count } = client.world.supergroups.get(supergroup_id)!;
    return make('supergroupFullInfo', { member_count, is_all_history_available: true, ...info?.supergroup });
  },
  getBasicGroupFullInfo(client, { basic_group_id = 0 }) {
    return make('basicGroupFullInfo', { ...chatOf(client, -basic_group_id).info?.basicGroup });
  },

  getForumTopics(client, { chat_id, query = '', offset_forum_topic_id = 0, limit = 20 }) {
    const chat = chatOf(client, chat_id);
    const all = (chat.topics ?? [])
      .filter(({ info }) => info.name.toLowerCase().includes(query.toLowerCase()))
      .map((topic) => topicRecord(chat, topic))
      .sort((one, other) => Number(BigInt(other.order) - BigInt(one.order)) || other.info.forum_topic_id - one.info.forum_topic_id);
    const from = all.findIndex(({ info }) => info.forum_topic_id === offset_forum_topic_id) + 1;
    const topics = all.slice(from, from + Math.min(limit, client.session.pageSize || 100));
    const last = topics.at(-1);
    const isEnd = from + topics.length >= all.length;
    for (const topic of topics) tellTopic(client, topic);
    return make('forumTopics', {
      total_count: all.length,
      topics,
      next_offset_date: isEnd ? 0 : (last?.last_message?.date ?? last?.info.creation_date ?? 0),
      next_offset_message_id: isEnd ? 0 : (last?.last_message?.id ?? 0),
      next_offset_forum_topic_id: isEnd ? 0 : (last?.info.forum_topic_id ?? 0),
    });
  },
  getForumTopic(client, { chat_id, forum_topic_id }) {
    const { chat, topic } = forumTopic(client, chat_id, forum_topic_id);
    const record = topicRecord(chat, topic);
    tellTopic(client, record);
    return record;
  },
  getForumTopicHistory(client, { chat_id, forum_topic_id, from_message_id = 0, offset = 0, limit = 0 }) {
    const { chat, topic } = forumTopic(client, chat_id, forum_topic_id);
    return pageOf(chat.messages.filter(isIn(topic)), from_message_id, offset, limit);
  },

  getFullRichMessage(client, { chat_id, message_id }) {
    const { content } = messageOf(client, chat_id, message_id);
    if (content['@type'] !== 'messageRichMessage') throw new Refusal(400, 'Message has no rich content');
    return content.message.is_full ? content.message : make('richMessage', { blocks: everyBlock(client.world), is_full: true });
  },

  getMessageThread(client, { chat_id, message_id }) {
    const { chat: group, root, replies } = threadOf(client, chat_id, message_id);
    announceChat(client, group.record.id);
    const last = replies.at(-1)?.id ?? 0;
    const draft = group.threadDrafts?.[root.id];
    return make('messageThreadInfo', {
      chat_id: group.record.id,
      message_thread_id: root.id,
      reply_info: make('messageReplyInfo', { reply_count: replies.length, last_message_id: last, last_read_inbox_message_id: last }),
      messages: [wholeMessage(root)],
      ...(draft && { draft_message: draft }),
    });
  },
  getMessageThreadHistory(client, { chat_id, message_id, from_message_id = 0, offset = 0, limit = 0 }) {
    const { root, replies } = threadOf(client, chat_id, message_id);
    return pageOf([root, ...replies], from_message_id, offset, limit);
  },
};

/** Finds a thread. The comments of a channel's post are in its discussion group, under a copy of the post. */
function threadOf(client: Client, chat_id: number | undefined, message_id = 0) {
  const chat = chatOf(client, chat_id);
  const linked = chat.info?.supergroup?.linked_chat_id;
  const isChannel = chat.record.type['@type'] === 'chatTypeSupergroup' && chat.record.type.is_channel;
  const group = isChannel && linked ? chatOf(client, linked) : chat;
  const root = group.messages.find(({ id, forward_info }) => {
    const { source } = forward_info ?? {};
    return group === chat ? id === message_id : source?.chat_id === chat.record.id && source.message_id === message_id;
  });
  if (!root) throw new Refusal(400, 'Message has no thread');
  const replies = group.messages.filter(
    ({ topic_id }) => topic_id?.['@type'] === 'messageTopicThread' && topic_id.message_thread_id === root.id,
  );
  return { chat: group, root, replies };
}

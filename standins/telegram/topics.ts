import type * as td from '../../mobile/src/tg-core/td';
import type { Client } from './client';
import { make } from './records';
import { type Chat, type Message, type Topic, wholeMessage } from './world';

/** Whether a message belongs to a topic. Messages without one belong to "General". */
export const isIn =
  ({ info }: Topic) =>
  ({ topic_id }: Pick<Message, 'topic_id'>): boolean =>
    topic_id?.['@type'] === 'messageTopicForum' ? topic_id.forum_topic_id === info.forum_topic_id : info.is_general && !topic_id;

const topicOf = (chat: Chat, message: Message): Topic | undefined => chat.topics?.find((topic) => isIn(topic)(message));

export function topicRecord(chat: Chat, topic: Topic): td.forumTopic {
  const { info, is_pinned, unread_count, unread_mention_count, last_read, muted, draft } = topic;
  const last = chat.messages.findLast(isIn(topic));
  return make('forumTopic', {
    info,
    is_pinned,
    unread_count,
    unread_mention_count,
    last_read_inbox_message_id: last_read,
    last_read_outbox_message_id: last?.id ?? 0,
    order: String(BigInt(is_pinned ? 2 ** 31 - 1 : (last?.date ?? info.creation_date)) << 32n),
    notification_settings: make('chatNotificationSettings', {
      ...chat.record.notification_settings,
      use_default_mute_for: !muted,
      mute_for: muted ? 2 ** 31 - 1 : 0,
    }),
    ...(last && { last_message: wholeMessage(last) }),
    ...(draft && { draft_message: draft }),
  });
}

/** Sends a topic's update. TDLib does so whenever it returns a topic, but not for new messages. */
export function tellTopic(client: Client, topic: td.forumTopic): void {
  const { info, is_pinned, notification_settings, draft_message } = topic;
  client.emit('updateForumTopic', {
    chat_id: info.chat_id,
    forum_topic_id: info.forum_topic_id,
    is_pinned,
    last_read_inbox_message_id: topic.last_read_inbox_message_id,
    last_read_outbox_message_id: topic.last_read_outbox_message_id,
    unread_mention_count: topic.unread_mention_count,
    notification_settings,
    ...(draft_message && { draft_message }),
  });
}

/** Updates the unread counts after messages of a forum were seen. */
export function readTopic(client: Client, chat: Chat, seen: readonly Message[]): void {
  if (!chat.topics) return;
  for (const topic of new Set(seen.flatMap((message) => topicOf(chat, message) ?? []))) {
    const last = Math.max(...seen.filter(isIn(topic)).map(({ id }) => id));
    if (last <= topic.last_read) continue;
    topic.last_read = last;
    topic.unread_count = chat.messages.filter(isIn(topic)).filter(({ id, is_outgoing }) => id > last && !is_outgoing).length;
    tellTopic(client, topicRecord(chat, topic));
  }
  chat.record.unread_count = chat.topics.reduce((sum, { unread_count }) => sum + unread_count, 0);
  const { id: chat_id, last_read_inbox_message_id, unread_count } = chat.record;
  client.emit('updateChatReadInbox', { chat_id, last_read_inbox_message_id, unread_count });
}

/** Counts a new message as unread in its topic. */
export function countInTopic(chat: Chat, message: Message): void {
  const topic = topicOf(chat, message);
  if (topic) topic.unread_count++;
}

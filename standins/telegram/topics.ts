import type { Client } from './client';
import { muted } from './demo/chats';
import type { Chat, Message, Topic } from './world';

/** Whether messages belong to a topic; those without one stand in "General". */
export const isIn =
  ({ info }: Topic) =>
  ({ topic_id }: Pick<Message, 'topic_id'>): boolean =>
    topic_id?.['@type'] === 'messageTopicForum' ? topic_id.forum_topic_id === info.forum_topic_id : info.is_general && !topic_id;

const topicOf = (chat: Chat, message: Message): Topic | undefined => chat.topics?.find((topic) => isIn(topic)(message));

export function tellTopic(client: Client, chat: Chat, topic: Topic): void {
  const { info, is_pinned, last_read, unread_mention_count, draft } = topic;
  client.emit('updateForumTopic', {
    chat_id: chat.record.id,
    forum_topic_id: info.forum_topic_id,
    is_pinned,
    last_read_inbox_message_id: last_read,
    last_read_outbox_message_id: chat.record.last_read_outbox_message_id,
    unread_mention_count,
    notification_settings: topic.muted ? muted : chat.record.notification_settings,
    ...(draft && { draft_message: draft }),
  });
}

/** Messages of a forum were seen: their topics have fewer to read. */
export function readTopic(client: Client, chat: Chat, seen: readonly Message[]): void {
  if (!chat.topics) return;
  for (const topic of new Set(seen.flatMap((message) => topicOf(chat, message) ?? []))) {
    const last = Math.max(...seen.filter(isIn(topic)).map(({ id }) => id));
    if (last <= topic.last_read) continue;
    topic.last_read = last;
    topic.unread_count = chat.messages.filter(isIn(topic)).filter(({ id, is_outgoing }) => id > last && !is_outgoing).length;
    tellTopic(client, chat, topic);
  }
  chat.record.unread_count = chat.topics.reduce((sum, { unread_count }) => sum + unread_count, 0);
  const { id: chat_id, last_read_inbox_message_id, unread_count } = chat.record;
  client.emit('updateChatReadInbox', { chat_id, last_read_inbox_message_id, unread_count });
}

/** A message arrived in a topic. */
export function countInTopic(client: Client, chat: Chat, message: Message): void {
  const topic = topicOf(chat, message);
  if (!topic) return;
  topic.unread_count++;
  tellTopic(client, chat, topic);
}

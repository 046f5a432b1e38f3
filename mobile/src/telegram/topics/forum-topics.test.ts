import { expect, test } from 'vitest';
import { make } from '../../../../standins/telegram/records';
import { type td, TdClient, type TdRecord } from '../../tg-core';
import { forumCatchUp, ForumTopics } from './forum-topics';

const CHAT = 7;
const topicOf = (id: number, more: Partial<td.forumTopic> = {}) =>
  make('forumTopic', {
    info: make('forumTopicInfo', { chat_id: CHAT, forum_topic_id: id, name: `${id}`, creation_date: id }),
    notification_settings: make('chatNotificationSettings'),
    ...more,
  });
const said = (id: number, topic: number) =>
  make('message', { id, date: id, chat_id: CHAT, topic_id: make('messageTopicForum', { forum_topic_id: topic }) });

/** A forum with 120 topics. Like TDLib, it also sends an update for every topic that it returns. */
function forum() {
  const topics = new Map(Array.from({ length: 120 }, (_, at) => [at + 1, topicOf(at + 1)]));
  const asked: string[] = [];
  const client = new TdClient(1, (_, json) => {
    const request = JSON.parse(json) as TdRecord & { '@type': string; offset_forum_topic_id: number; forum_topic_id: number };
    asked.push(request['@type']);
    const all = [...topics.values()].toReversed();
    const from = all.findIndex(({ info }) => info.forum_topic_id === request.offset_forum_topic_id) + 1;
    const page = all.slice(from, from + 50);
    const next = from + 50 < all.length ? page.at(-1)!.info.forum_topic_id : 0;
    const answer =
      request['@type'] === 'getForumTopic'
        ? topics.get(request.forum_topic_id)!
        : make('forumTopics', { total_count: 120, topics: page, next_offset_forum_topic_id: next });
    queueMicrotask(() => {
      if (answer['@type'] === 'forumTopic') tell(answer);
      client.receive(structuredClone({ ...answer, '@extra': request['@extra'] }) as unknown as TdRecord);
    });
  });
  const receive = (update: object) => client.receive(structuredClone(update) as TdRecord);
  const tell = ({ info, is_pinned, notification_settings }: td.forumTopic) =>
    receive(make('updateForumTopic', { chat_id: CHAT, forum_topic_id: info.forum_topic_id, is_pinned, notification_settings }));
  const list = new ForumTopics(client, CHAT);
  list.follow();
  const settled = () => new Promise((resolve) => setTimeout(resolve));
  return { topics, asked, list, receive, tell, settled, ids: () => list.state.get().topics.map(({ info }) => info.forum_topic_id) };
}

test('each topic is listed once, and an update of a topic causes one request', async () => {
  const { topics, asked, list, receive, tell, settled, ids } = forum();
  for (let page = 0; page < 5; page++) await list.load();
  expect([ids().length, new Set(ids()).size, asked.splice(0).length, list.state.get().complete]).toEqual([120, 120, 3, true]);

  topics.set(5, { ...topics.get(5)!, is_pinned: true });
  tell(topics.get(5)!);
  await settled();
  expect([ids().slice(0, 2), asked.splice(0)]).toEqual([[5, 120], ['getForumTopic']]);

  topics.set(9, { ...topics.get(9)!, last_message: said(500, 9), unread_count: 1 });
  for (const id of [498, 499, 500]) receive(make('updateNewMessage', { message: said(id, 9) }));
  await settled();
  expect([ids().slice(0, 3), asked]).toEqual([
    [5, 9, 120],
    ['getForumTopic', 'getForumTopic'],
  ]);
  expect(list.state.get().topics[1]!.unread_count).toBe(1);
});

test('a forum is marked as read when all its topics are read', () => {
  const chat = make('chat', { unread_count: 2, last_message: said(20, 1) });
  const read = [topicOf(1, { last_message: said(20, 1) }), topicOf(2)];
  const cases = [
    [chat, read, true, 20],
    [chat, read, false, null],
    [chat, [], true, null],
    [{ ...chat, unread_count: 0 }, read, true, null],
    [{ ...chat, last_message: said(21, 1) }, read, true, null],
    [chat, [...read, topicOf(3, { unread_mention_count: 1 })], true, null],
  ] as const;
  for (const [record, topics, complete, expected] of cases) expect(forumCatchUp(record, { topics, complete })).toBe(expected);
});

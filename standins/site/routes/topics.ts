import { chatOf, manages, type ChatAccess, topicOf } from '../chats';
import type { ApiCall, AddRoutes } from '../http';
import { removeRows } from '../posting';
import { Refusal } from '../refusals';
import { flag, oneOf, title } from '../validation';
import { newTopic, type Topic } from '../state';
import { lastLine, lastMessage, unreadByPlace } from '../views';
import type { TopicsAnswer } from '../wire';
import { readMute } from './settings';

export const ICONS = ['💬', '📢', '📌', '💡', '🛠️', '📅', '🎉', '☕', '📊', '🧪', '🎨', '📚', '🚀', '🌍', '🔒', '❓'];
const MOST_TOPICS = 100;
const MOST_PINNED = 5;

export const topics: AddRoutes = (site, { get, post }) => {
  get('/api/conversations/:id/topics', (call): TopicsAnswer => {
    const access = chatOf(site, call);
    const { chat, user } = access;
    const unread = unreadByPlace(site, access);
    const placeView = (place: string) => {
      const last = lastMessage(site, access, place);
      const { unread: count = 0, mentions = 0 } = unread.get(place) ?? {};
      return { unread: count, mentions, last: last && lastLine(site, access, last) };
    };
    const rows = [...chat.topics.values()].map(({ muted, ...topic }) => {
      const view = placeView(topic.id);
      return { ...topic, ...view, last_message_at: view.last?.created_at ?? null, muted_until: muted.get(user.id) ?? null };
    });
    return { forum: chat.forum, icons: ICONS, general: placeView('general'), topics: rows };
  });

  const fields = { title: title(64), icon: oneOf(...ICONS) };

  post('/api/conversations/:id/topics', (call) => {
    const { chat, user } = chatOf(site, call);
    const body = call.read(fields);
    if (!chat.forum) throw new Refusal('forum_off');
    if (chat.topics.size >= MOST_TOPICS) throw new Refusal('too_many_topics');
    const topic = newTopic({ id: site.newId(), created_by: user.id, created_at: site.now(), ...body });
    chat.topics.set(topic.id, topic);
    site.announce(chat, 'topic', null, user.id);
    return { id: topic.id };
  });

  /** Finds the topic named in the path. Throws unless the user may change it. */
  function changing(call: ApiCall<{ id: string; topic: string }>): ChatAccess & { topic: Topic } {
    const access = chatOf(site, call);
    const topic = topicOf(access.chat, call.params.topic);
    if (!manages(access) && topic.created_by !== access.user.id) throw new Refusal('forbidden');
    return { ...access, topic };
  }

  post('/api/conversations/:id/topics/:topic', (call) => {
    const { chat, topic, user } = changing(call);
    Object.assign(topic, call.read(fields));
    site.announce(chat, 'topic', null, user.id);
  });

  for (const [action, closed] of [
    ['close', true],
    ['reopen', false],
  ] as const)
    post(`/api/conversations/:id/topics/:topic/${action}`, (call) => {
      const { chat, topic, user } = changing(call);
      call.read({});
      topic.closed = closed;
      site.announce(chat, 'topic', null, user.id);
    });

  post('/api/conversations/:id/topics/:topic/delete', (call) => {
    const { chat, topic, user } = changing(call);
    call.read({});
    chat.topics.delete(topic.id);
    chat.pins.delete(topic.id);
    const { removed } = removeRows(site, chat, ({ topic_id }) => topic_id === topic.id);
    for (const { read } of chat.members.values()) read.delete(topic.id);
    site.announce(chat, 'topic', null, user.id);
    if (removed) site.announce(chat, 'delete', null, user.id);
  });

  post('/api/conversations/:id/topics/:topic/pin', (call) => {
    const access = chatOf(site, call);
    const { chat, user } = access;
    const topic = topicOf(chat, call.params.topic);
    if (!manages(access)) throw new Refusal('forbidden');
    const { pinned } = call.read({ pinned: flag });
    const orders = [...chat.topics.values()].flatMap(({ pinned_order }) => pinned_order ?? []);
    if (!pinned) topic.pinned_order = null;
    else if (topic.pinned_order === null) {
      if (orders.length >= MOST_PINNED) throw new Refusal('too_many_pinned');
      topic.pinned_order = Math.max(0, ...orders) + 1;
    }
    site.announce(chat, 'topic', null, user.id);
  });

  post('/api/conversations/:id/topics/:topic/mute', (call) => {
    const { chat, user } = chatOf(site, call);
    const topic = topicOf(chat, call.params.topic);
    const until = readMute(call, site.now());
    if (until === null) topic.muted.delete(user.id);
    else topic.muted.set(user.id, until);
    site.announce(chat, 'topic', null, user.id, [user.id]);
  });
};

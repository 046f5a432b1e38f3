import { expect, it } from 'vitest';
import { ApiFailure } from '../../core/api-failure';
import { ChatService } from '../list/chat-service';
import { FolderStore } from '../list/folders';
import type { LastMessage } from '../messages/records';
import {
  opensTopicList,
  topicGone,
  placeTitle,
  refreshesTopics,
  sortTopics,
  threadOf,
  type Topic,
  topicClosedFor,
  topicPermissions,
} from './topic-rules';
import { TopicStore } from './topics';

const topic = (id: string, given: Partial<Topic> = {}): Topic => ({
  id,
  title: id,
  icon: '💬',
  created_by: 5,
  closed: false,
  pinned_order: null,
  last_message_at: null,
  created_at: 0,
  unread: 0,
  mentions: 0,
  muted_until: null,
  last: null,
  ...given,
});
const last = (created_at: number) => ({ created_at }) as LastMessage;

it('sorts topics: pinned ones first, then by latest activity', () => {
  const topics = [
    topic('a', { last: last(100) }),
    topic('b', { created_at: 150 }),
    topic('c', { last: last(200) }),
    topic('d', { pinned_order: 2, last: last(900) }),
    topic('e', { pinned_order: 1 }),
    topic('f', { created_at: 150 }),
  ];
  expect(sortTopics(topics).map(({ id }) => id)).toEqual(['e', 'd', 'c', 'f', 'b', 'a']);
});

it('checks permissions in topics, and reads titles and threads', () => {
  const none = { edit: false, close: false, remove: false, pin: false, mute: false };
  const own = { edit: true, close: true, remove: true, pin: false, mute: true };
  expect([
    topicPermissions(topic('a'), { role: 'member' }, 5),
    topicPermissions(topic('a'), { role: 'member' }, 6),
    topicPermissions(topic('a'), { role: 'admin' }, 6),
    topicPermissions(topic('a'), { role: 'admin' }, 6, true),
    topicPermissions(topic('general'), { role: 'owner' }, 5),
  ]).toEqual([own, { ...none, mute: true }, { ...own, pin: true }, none, none]);
  const closed = topic('a', { closed: true });
  expect([
    topicClosedFor(closed, { role: 'admin' }),
    topicClosedFor(closed, { role: 'member' }),
    topicClosedFor(null, { role: 'member' }),
  ]).toEqual([false, true, false]);
  expect(['topic', 'settings', 'message'].map((what) => refreshesTopics({ what }))).toEqual([true, true, false]);
  expect([placeTitle('Team', 'News'), placeTitle('Team', '')]).toEqual(['Team › News', 'Team']);
  expect([{ thread: 'a1'.repeat(13) }, { thread: 'A1'.repeat(13) }, { thread: 7 }, null].map(threadOf)).toEqual([
    'a1'.repeat(13),
    null,
    null,
    null,
  ]);
  const forum = { type: 'group', forum: true } as const;
  expect([opensTopicList(forum, undefined), opensTopicList(forum, 'general'), opensTopicList(forum, null, true)]).toEqual([
    true,
    false,
    false,
  ]);
});

it('detects a deleted topic', () => {
  const gone = new ApiFailure(404, 'not_found');
  const cases = [
    topicGone(gone, 't'),
    topicGone(gone, 'general'),
    topicGone(gone, null),
    topicGone(new ApiFailure(403, 'topic_closed'), 't'),
  ];
  expect(cases).toEqual([true, false, false, false]);
});

/** A site that answers each request only when the test says so. */
function heldSite() {
  const sent: { line: string; answer(value: unknown): void; fail(): void }[] = [];
  const send = (method: string) => (path: string, body?: object) =>
    new Promise<never>((resolve, reject) => {
      const line = [method, path, ...(body ? [JSON.stringify(body)] : [])].join(' ');
      sent.push({ line, answer: resolve as (value: unknown) => void, fail: () => reject(new ApiFailure(0, 'network')) });
    });
  return { sent, api: { get: (path: string) => send('GET')(path), post: send('POST') } };
}

it('loads topics once for simultaneous calls, and again after a failure', async () => {
  const { sent, api } = heldSite();
  const store = new TopicStore(api, new ChatService(api, () => null), 'c');
  const first = [store.ensureLoaded(), store.ensureLoaded()];
  sent[0]!.fail();
  expect((await Promise.allSettled(first)).map(({ status }) => status)).toEqual(['rejected', 'rejected']);
  const second = store.ensureLoaded();
  sent[1]!.answer({ forum: true, icons: ['💬'], general: { unread: 1, mentions: 0, last: null }, topics: [] });
  await expect.poll(() => sent.length).toBe(3);
  sent[2]!.answer({ keys: [] });
  await second;
  expect(store.state.get()).toMatchObject({ forum: true, icons: ['💬'], loaded: true });
  expect(store.topic('general')).toMatchObject({ title: 'General', icon: '#', preview: '', pinned_order: null, unread: 1 });
  expect(await store.mute('t', 'keep')).toBe(false);
  void store.mute('t', 'forever');
  expect(sent.map(({ line }) => line).slice(1)).toEqual([
    'GET /api/conversations/c/topics',
    'GET /api/conversations/c',
    'POST /api/conversations/c/topics/t/mute {"muted":true}',
  ]);
});

it('changes only the given field of a topic, and keeps changes from other devices', async () => {
  const { sent, api } = heldSite();
  const store = new TopicStore(api, new ChatService(api, () => null), 'c');
  void store.update('t', { icon: '📌' });
  sent[0]!.answer({ topics: [topic('s'), topic('t', { title: 'Named on the phone' })] });
  await expect.poll(() => sent.length).toBe(2);
  expect(sent[1]!.line).toBe('POST /api/conversations/c/topics/t {"title":"Named on the phone","icon":"📌"}');
});

it('reports a successful change as done even if reloading the topics fails', async () => {
  const { sent, api } = heldSite();
  const store = new TopicStore(api, new ChatService(api, () => null), 'c');
  const [refused, taken] = [store.remove('a'), store.remove('b')];
  sent[0]!.fail();
  await expect(refused).rejects.toMatchObject({ code: 'network' });
  sent[1]!.answer({});
  await expect.poll(() => sent.length).toBe(3);
  sent[2]!.fail();
  await expect(taken).resolves.toBeUndefined();
});

it('ignores an outdated response when loading folders', async () => {
  const { sent, api } = heldSite();
  const store = new FolderStore(api);
  const folder = (id: number) => ({ id, name: `${id}`, conversation_ids: [] });
  const old = store.load();
  const saved = store.save(null, ' Work ', ['a']);
  sent[1]!.answer({ folders: [folder(1), folder(2)] });
  expect(await saved).toEqual(folder(2));
  sent[0]!.answer({ folders: [folder(1)] });
  await old;
  expect(store.folders.get()).toHaveLength(2);
  const late = store.load();
  store.reset();
  sent[2]!.answer({ folders: [folder(1)] });
  await late;
  expect(store.folders.get()).toEqual([]);
  expect(sent[1]!.line).toBe('POST /api/folders {"name":"Work","conversation_ids":["a"]}');
});

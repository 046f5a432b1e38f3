import { beforeEach, expect, test, vi } from 'vitest';
import { make } from '../../../../standins/telegram/records';
import type { td, TgAccount } from '../../tg-core';
import { searchChatMessages, searchChats, topicOf, type FoundChats, type FoundPage } from './find';
import { TypedSearch } from './typed-search';

beforeEach(() => {
  vi.useFakeTimers();
  return () => void vi.useRealTimers();
});

const message = (id: number, more: Partial<td.message> = {}) => make('message', { id, chat_id: 1, ...more });

/** A search whose responses are sent by the test. */
function slowSearch(letters?: number) {
  const asked: { text: string; from: unknown; answer: (page: FoundPage) => void; fail: (failure: Error) => void }[] = [];
  const messages = (text: string, from?: unknown) =>
    new Promise<FoundPage>((answer, fail) => void asked.push({ text, from, answer, fail }));
  const search = new TypedSearch({ messages, ...(letters && { letters }) });
  const ids = () => search.state.get().messages.map(({ id }) => id);
  return { asked, search, ids };
}

test('the search starts after a pause in typing, and responses for an older text are ignored', async () => {
  const { asked, search, ids } = slowSearch();
  for (const text of ['h', 'hi', 'hil']) search.type(text);
  await vi.advanceTimersByTimeAsync(300);
  expect(asked.map(({ text }) => text)).toEqual(['hil']);

  search.type('hill');
  await vi.advanceTimersByTimeAsync(300);
  asked[0]!.answer({ messages: [message(1)], next: 0 });
  await vi.advanceTimersByTimeAsync(0);
  expect([ids(), search.state.get().answered]).toEqual([[], false]);
  asked[1]!.answer({ messages: [message(2)], next: 2 });
  await vi.advanceTimersByTimeAsync(0);
  expect([ids(), search.state.get().answered]).toEqual([[2], true]);

  search.type('  ');
  await vi.advanceTimersByTimeAsync(300);
  expect([ids(), search.state.get().answered, asked.length]).toEqual([[], false, 2]);
});

test('a failed page can be retried, and repeated messages are shown once', async () => {
  const { asked, search, ids } = slowSearch();
  search.type('tea');
  await vi.advanceTimersByTimeAsync(300);
  asked[0]!.answer({ messages: [message(9), message(8)], next: 8 });
  await vi.advanceTimersByTimeAsync(0);

  const failed = search.more();
  expect(search.state.get().next).toBe(0);
  asked[1]!.fail(new Error('offline'));
  await expect(failed).rejects.toThrow('offline');
  expect(search.state.get().next).toBe(8);

  const more = search.more();
  asked[2]!.answer({ messages: [message(8), message(7)], next: 0 });
  await more;
  expect([ids(), asked.map(({ from }) => from)]).toEqual([
    [9, 8, 7],
    [undefined, 8, 8],
  ]);
});

test('a single letter starts no search for messages in all chats', async () => {
  const { asked, search } = slowSearch(2);
  search.type('h');
  await vi.advanceTimersByTimeAsync(300);
  expect([asked, search.state.get().answered]).toEqual([[], true]);
});

/** A fake account with these responses. `asked` has the requests. */
function account(answers: Record<string, object>, kind = 'supergroup') {
  const asked: object[] = [];
  const invoke = async (request: { '@type': string }) => {
    asked.push(request);
    const answer = answers[request['@type']];
    if (!answer) throw new Error('refused');
    return answer;
  };
  const of = { client: { invoke }, chats: { kind: () => kind, isForum: () => kind === 'forum' } } as unknown as TgAccount;
  return { asked, of };
}

test('a chat, topic, thread and secret chat are each searched by the right request', async () => {
  const found = make('foundChatMessages', { messages: [message(5)], next_from_message_id: 5 });
  const secret = make('foundMessages', { messages: [message(5)], next_offset: 'later' });
  const cases = [
    [{ chat: 1 }, 'supergroup', { '@type': 'searchChatMessages', from_message_id: 0 }, 5],
    [{ chat: 1, topic: 4 }, 'forum', { topic_id: { '@type': 'messageTopicForum', forum_topic_id: 4 } }, 5],
    [{ chat: 1, thread: 6 }, 'supergroup', { topic_id: { '@type': 'messageTopicThread', message_thread_id: 6 } }, 5],
    [{ chat: 1 }, 'secret', { '@type': 'searchSecretMessages', offset: '' }, 'later'],
  ] as const;
  for (const [place, kind, request, next] of cases) {
    const { asked, of } = account({ searchChatMessages: found, searchSecretMessages: secret }, kind);
    expect((await searchChatMessages(of, place, ' tea ')).next).toBe(next);
    expect(asked).toEqual([expect.objectContaining({ chat_id: 1, query: 'tea', ...request })]);
  }
});

test('a chat is listed once, and the results stay if one of the requests fails', async () => {
  const chats = (...chat_ids: number[]) => make('chats', { chat_ids });
  const { of } = account({ searchChats: chats(1, 2), searchPublicChats: chats(2, 3) });
  expect(await searchChats(of, 'tea')).toEqual({ mine: [1, 2], public: [3] });
});

test('chats that TDLib knows are shown before the server responds', async () => {
  let told = (_: readonly number[]): void => {};
  const answers: ((found: FoundChats) => void)[] = [];
  const chats = (_: string, onKnown: typeof told) => {
    told = onKnown;
    return new Promise<FoundChats>((answer) => void answers.push(answer));
  };
  const search = new TypedSearch({ messages: async () => ({ messages: [], next: 0 }), chats });
  const type = async (text: string) => {
    search.type(text);
    await vi.advanceTimersByTimeAsync(300);
  };
  await type('hill');
  told([1]);
  expect([search.state.get().chats, search.state.get().answered]).toEqual([{ mine: [1], public: [] }, false]);
  answers[0]!({ mine: [1, 2], public: [3] });
  await type('hills');
  told([2, 3]);
  expect(search.state.get().chats).toEqual({ mine: [2, 3], public: [] });
  const late = told;
  await type('hillside');
  late([9]);
  expect(search.state.get().chats.mine).toEqual([2, 3]);
});

test('a found message opens in its topic', () => {
  const inTopic = message(5, { topic_id: make('messageTopicForum', { forum_topic_id: 7 }) });
  const cases = [
    ['forum', inTopic, 7],
    ['forum', message(5), 1],
    ['supergroup', message(5), undefined],
  ] as const;
  for (const [kind, hit, topic] of cases) expect(topicOf(account({}, kind).of, hit)).toBe(topic);
});

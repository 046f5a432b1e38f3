import { beforeEach, expect, test, vi } from 'vitest';
import { make } from '../../../../standins/telegram/records';
import type { td } from '../../tg-core';
import { botOffer, filterCommands } from './commands';
import { InlineSearch, parseInlineQuery } from './inline-search';

beforeEach(() => {
  vi.useFakeTimers();
  return () => void vi.useRealTimers();
});

const command = (name: string) => make('botCommand', { command: name, description: name });

test('inline queries and beginnings of commands are recognised', () => {
  const longest = `a${'1'.repeat(31)}`;
  const queries: [string, ReturnType<typeof parseInlineQuery>][] = [
    ['@gif rain', { bot: 'gif', query: 'rain' }],
    ['@gif ', { bot: 'gif', query: '' }],
    ['@Gif_2  two\nlines', { bot: 'Gif_2', query: ' two\nlines' }],
    [`@${longest} x`, { bot: longest, query: 'x' }],
    [`@${longest}1 x`, null],
    ['@gi rain', null],
    ['@2gif rain', null],
    ['@gif', null],
    [' @gif rain', null],
  ];
  for (const [text, parsed] of queries) expect(parseInlineQuery(text), text).toEqual(parsed);

  const commands = ['start', 'Stop', 'settings'].map(command);
  const matches: [string, string[]][] = [
    ['/', ['start', 'Stop', 'settings']],
    ['/ST', ['start', 'Stop']],
    ['/start now', []],
    ['/st\n', []],
    ['start', []],
  ];
  for (const [text, names] of matches)
    expect(
      filterCommands(commands, text).map((each) => each.command),
      text,
    ).toEqual(names);
});

test("a group's bots have their commands in one list, and a menu button needs a URL", async () => {
  const groupInfo = make('basicGroupFullInfo', {
    bot_commands: [
      make('botCommands', { commands: [command('rain'), command('boots')] }),
      make('botCommands', { commands: [command('decide')] }),
    ],
  });
  const botInfo = (url: string) =>
    make('userFullInfo', {
      bot_info: make('botInfo', { commands: [command('start')], menu_button: make('botMenuButton', { text: 'Shop', url }) }),
    });
  const offer = (answer: object, type: td.ChatType, isBot = false) => botOffer({ invoke: async () => answer as never }, type, isBot);
  expect((await offer(groupInfo, make('chatTypeBasicGroup'))).commands.map((each) => each.command)).toEqual(['rain', 'boots', 'decide']);
  expect(await offer(botInfo(''), make('chatTypePrivate'), true)).toEqual({ commands: [command('start')], menu: null });
  expect((await offer(botInfo('https://tea.example/'), make('chatTypePrivate'), true)).menu?.text).toBe('Shop');
  expect((await offer(botInfo('https://tea.example/'), make('chatTypePrivate'))).commands).toEqual([]);
});

/** A search whose responses are sent by the test. */
function slowSearch(type: td.ChatType = make('chatTypePrivate', { user_id: 7 })) {
  const asked: { query: string; offset: string; answer: (ids: string[], next?: string) => void; fail: () => void }[] = [];
  const invoke = async (request: td.Request) => {
    if (request['@type'] !== 'getInlineQueryResults') return make('chat', { id: 7, type }) as never;
    const { query = '', offset = '' } = request;
    return new Promise<never>((done, fail) => {
      const answer = (ids: string[], next_offset = '') => {
        const results = ids.map((id) => make('inlineQueryResultArticle', { id, title: id }));
        done(make('inlineQueryResults', { inline_query_id: `${query}${offset}`, results, next_offset }) as never);
      };
      asked.push({ query, offset, answer, fail: () => fail(new Error('offline')) });
    });
  };
  const search = new InlineSearch({ invoke } as never, 1);
  const found = () => search.state.get()?.results.map(({ queryId, result }) => `${queryId}/${result.id}`);
  const settle = (ms = 0) => vi.advanceTimersByTimeAsync(ms);
  return { search, asked, found, settle };
}

test('the inline search is debounced, and late responses to older queries are ignored', async () => {
  const { search, asked, found, settle } = slowSearch();
  for (const text of ['@tea g', '@tea gr', '@tea green']) search.type(text);
  await settle(400);
  search.type('@tea black');
  await settle(400);
  expect(asked.map(({ query }) => query)).toEqual(['green', 'black']);
  asked[1]!.answer(['1']);
  await settle();
  asked[0]!.answer(['2']);
  await settle();
  expect(found()).toEqual(['black/1']);

  search.type('@tea');
  expect(found()).toBeUndefined();
  search.type('@tea red');
  await settle(400);
  search.cancel();
  asked[2]!.answer(['3']);
  await settle();
  expect(found()).toBeUndefined();
});

test('results load page by page, a failed page can be retried, and each result keeps its query id', async () => {
  const { search, asked, found, settle } = slowSearch();
  search.type('@tea x');
  await settle(400);
  asked[0]!.answer(['1', '2'], 'b');
  await settle();
  void search.more();
  void search.more();
  asked[1]!.fail();
  await settle();
  expect([found(), asked.length]).toEqual([['x/1', 'x/2'], 2]);
  void search.more();
  asked[2]!.answer(['1']);
  await settle();
  expect(found()).toEqual(['x/1', 'x/2', 'xb/1']);
  void search.more();
  expect(asked.map(({ offset }) => offset)).toEqual(['', 'b', 'b']);
});

test('the username of a group starts no inline search', async () => {
  const { search, asked, settle } = slowSearch(make('chatTypeSupergroup'));
  search.type('@hillwalkers hello');
  await settle(400);
  expect([asked, search.state.get()]).toEqual([[], null]);
});

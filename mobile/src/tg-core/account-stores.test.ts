import { expect, test, vi } from 'vitest';
import { make } from '../../../standins/telegram/records';
import { AuthFlow, stepOf } from './auth';
import { CoreStore, userName } from './core-store';
import { searchGifs } from './gif-search';
import type * as td from './td';
import type { TdClient } from './td-client';
import { Typing } from './typing';

/** A client whose responses depend on the type of the request. */
function client(answers: Partial<Record<string, (request: never) => object>> = {}) {
  const asked: Record<string, unknown>[] = [];
  const invoke = async (request: Record<string, unknown>) => {
    asked.push(request);
    return answers[request['@type'] as string]?.(request as never) ?? {};
  };
  return { asked, client: { invoke, onUpdate: () => () => {} } as unknown as TdClient };
}

test('each authorization state of TDLib becomes a sign-in step', () => {
  const code = (type: td.AuthenticationCodeType, next_type?: td.AuthenticationCodeType) =>
    make('authorizationStateWaitCode', {
      code_info: make('authenticationCodeInfo', { phone_number: '44', type, timeout: 30, ...(next_type && { next_type }) }),
    });
  const cases: [td.AuthorizationState, object][] = [
    [make('authorizationStateWaitTdlibParameters'), { step: 'starting' }],
    [make('authorizationStateWaitPremiumPurchase'), { step: 'purchase' }],
    [make('authorizationStateWaitOtherDeviceConfirmation', { link: 'tg://x' }), { step: 'qr', link: 'tg://x' }],
    [
      code(make('authenticationCodeTypeTelegramMessage', { length: 5 }), make('authenticationCodeTypeSms')),
      { step: 'code', phone: '44', kind: 'telegram', length: 5, hint: null, next: 'sms', timeout: 30 },
    ],
    [
      code(make('authenticationCodeTypeFirebaseIos', { length: 6 })),
      { step: 'code', phone: '44', kind: 'firebase', length: 6, hint: null, next: null, timeout: 30 },
    ],
    [make('authorizationStateClosing'), { step: 'closed' }],
    [make('authorizationStateClosed'), { step: 'closed' }],
  ];
  for (const [state, step] of cases) expect(stepOf(state)).toEqual(step);
});

test('typed phone numbers and codes are cleaned up, passwords are sent as typed', async () => {
  const { asked, client: telegram } = client();
  const flow = new AuthFlow(telegram);
  for (const typed of ['+44 (7700) 900-1', '447700 9001']) await flow.phone(typed);
  for (const typed of ['', '++', 'abc']) await expect(flow.phone(typed)).rejects.toThrow('phone number is empty');
  await flow.code(' 11111\n');
  await flow.password(' secret ');
  expect(asked.map(({ phone_number, code, password }) => phone_number ?? code ?? password)).toEqual([
    '+4477009001',
    '+4477009001',
    '11111',
    ' secret ',
  ]);
});

test('the progress of a file is reported only to its watchers', () => {
  const core = new CoreStore();
  const seen: number[] = [];
  const stop = core.watchFile(5, ({ size }) => seen.push(size));
  for (const [id, size] of [
    [5, 1],
    [6, 2],
  ] as const)
    core.apply(make('updateFile', { file: make('file', { id, size }) }));
  stop();
  core.apply(make('updateFile', { file: make('file', { id: 5, size: 3 }) }));
  expect([seen, core.files.get(5)?.size, core.revision.get()]).toEqual([[1], 3, 0]);

  const option = (name: string, value: td.OptionValue) => core.apply(make('updateOption', { name, value }));
  option('my_id', make('optionValueInteger', { value: '42' }));
  option('empty', make('optionValueEmpty'));
  option('on', make('optionValueBoolean', { value: true }));
  expect([core.meId, core.option('my_id'), core.option('empty'), core.option('on'), core.option('none')]).toEqual([
    42,
    42,
    null,
    true,
    null,
  ]);
  expect([userName({ first_name: 'Ann', last_name: '' }), userName(null)]).toEqual(['Ann', '']);
});

test('typing indicators expire, and our own typing is sent at most every five seconds', async () => {
  const typing = new Typing();
  const by = (user_id: number, action: td.ChatAction) =>
    make('updateChatAction', { chat_id: 1, sender_id: make('messageSenderUser', { user_id }), action });
  typing.apply(by(1, make('chatActionTyping')), 0);
  typing.apply(by(2, make('chatActionRecordingVoiceNote')), 10);
  const who = (now: number) => typing.current(1, now).map(({ action }) => action);
  expect([who(5999), who(6000), who(6010)]).toEqual([
    ['chatActionTyping', 'chatActionRecordingVoiceNote'],
    ['chatActionRecordingVoiceNote'],
    [],
  ]);
  typing.apply(by(2, make('chatActionCancel')), 20);
  expect([who(30), typing.revision.get()]).toEqual([['chatActionTyping'], 3]);

  const { asked, client: telegram } = client();
  const forum = make('messageTopicForum', { forum_topic_id: 2 });
  for (const [topic, now] of [
    [null, 0],
    [null, 4999],
    [forum, 4999],
    [null, 5000],
  ] as const)
    await typing.send(telegram, 1, topic, now);
  expect(asked.map(({ topic_id }) => topic_id ?? null)).toEqual([null, forum, null]);
});

test('the GIF search uses the first candidate that is a bot', async () => {
  const tried: string[] = [];
  const { client: telegram } = client({
    searchPublicChat({ username }: td.searchPublicChat) {
      tried.push(username!);
      return make('chat', { type: make('chatTypePrivate', { user_id: username === 'gif' ? 9 : 8 }) });
    },
    getUser: ({ user_id }: td.getUser) => make('user', { id: user_id!, type: make(user_id === 9 ? 'userTypeBot' : 'userTypeRegular') }),
    getInlineQueryResults: ({ bot_user_id }: td.getInlineQueryResults) =>
      make('inlineQueryResults', {
        inline_query_id: String(bot_user_id),
        next_offset: '2',
        results: [make('inlineQueryResultPhoto'), make('inlineQueryResultAnimation', { id: 'a' })],
      }),
  });
  const features = new Map<string, unknown>([['gif-search', { name: 'GifBot', dispose: vi.fn() }]]);
  const account = { client: telegram, core: { option: () => 'gifbot' }, feature: <T>(name: string) => features.get(name) as T };
  expect(await searchGifs(account, 1, 'cat')).toMatchObject({ queryId: '9', results: [{ id: 'a' }], next: '2' });
  expect(tried).toEqual(['GifBot', 'gif']);
});

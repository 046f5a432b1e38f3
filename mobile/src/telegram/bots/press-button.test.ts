import { beforeEach, expect, test, vi } from 'vitest';
import { make } from '../../../../standins/telegram/records';
import type { td } from '../../tg-core';
import { navigationRef } from '../../ui/navigation-ref';
import { type ButtonContext, pressButton } from './press-button';

type Answer = td.callbackQueryAnswer | td.LoginUrlInfo | td.user | null;
const said: string[] = [];
beforeEach(() => {
  vi.stubGlobal('tessarine', { locale: 'en', ui: { dialog: async ({ title }: { title: string }) => (said.push(title), 0) } });
});

test('each kind of button works, and links open only web pages and Telegram', async () => {
  let answer: Answer = null;
  const client = {
    invoke: async () => {
      if (!answer) throw new Error('offline');
      return answer as never;
    },
  };
  const press = async (type: td.InlineKeyboardButtonType, given: Answer = null) => {
    answer = given;
    said.length = 0;
    const message = make('message', { chat_id: 1, id: 2, sender_id: make('messageSenderUser', { user_id: 7 }) });
    const write = (text: string) => void said.push(`writes ${text}`);
    const openApp: ButtonContext['openApp'] = (app) => void said.push(JSON.stringify(app));
    await pressButton({ client, message, onLink: (link) => said.push(JSON.stringify(link)), write, openApp }, type, 'Order');
    return said.join();
  };
  const callback = make('inlineKeyboardButtonTypeCallback', { data: 'eA==' });
  const url = (address: string) => make('inlineKeyboardButtonTypeUrl', { url: address });
  const login = make('inlineKeyboardButtonTypeLoginUrl', { url: 'https://own.example/', id: 1 });
  const ask = make('inlineKeyboardButtonTypeSwitchInline', { query: 'biscuit' });
  const bot = (...active_usernames: string[]) => make('user', { usernames: make('usernames', { active_usernames }) });
  const cases: [td.InlineKeyboardButtonType, Answer, string][] = [
    [callback, null, ''],
    [callback, make('callbackQueryAnswer', { text: 'Poured' }), 'Poured'],
    [callback, make('callbackQueryAnswer', { text: 'Poured', url: 'https://tea.example/' }), 'Open tea.example?'],
    [callback, make('callbackQueryAnswer', { url: 'file:///etc/passwd' }), ''],
    [url('javascript:alert(1)'), null, ''],
    [url('https://tea.example/ x'), null, ''],
    [url('tg://resolve?domain=x'), null, '{"kind":"url","url":"tg://resolve?domain=x","hidden":true}'],
    [login, null, 'Open own.example?'],
    [login, make('loginUrlInfoOpen', { url: 'https://signed.example/' }), 'Open signed.example?'],
    [login, make('loginUrlInfoRequestConfirmation', { url: 'https://other.example/' }), 'Open own.example?'],
    [make('inlineKeyboardButtonTypeUser', { user_id: 7 }), null, '{"kind":"mention_id","userId":7}'],
    [ask, bot('tea_bot', 'old_bot'), 'writes @tea_bot biscuit'],
    [ask, bot(), 'This button works in Telegram’s own app.'],
    [ask, null, 'This button works in Telegram’s own app.'],
    [
      make('inlineKeyboardButtonTypeWebApp', { url: 'https://tea.example/' }),
      null,
      '{"bot":7,"url":"https://tea.example/","buttonText":"Order"}',
    ],
    [make('inlineKeyboardButtonTypeBuy'), null, 'Payments are not available in this app. Open it in Telegram.'],
    [make('inlineKeyboardButtonTypeCallbackGame'), null, 'This button works in Telegram’s own app.'],
    [make('inlineKeyboardButtonTypeDisabled'), null, ''],
  ];
  for (const [type, given, shown] of cases) expect(await press(type, given), type['@type']).toBe(shown);
});

test('a button that is pressed again before the bot has responded sends one request', async () => {
  said.length = 0;
  const message = make('message', { chat_id: 1, id: 2, sender_id: make('messageSenderUser', { user_id: 7 }) });
  const callback = make('inlineKeyboardButtonTypeCallback', { data: 'eA==' });
  const invoke = async () => make('callbackQueryAnswer', { text: 'Poured' }) as never;
  const context: ButtonContext = { client: { invoke }, message, onLink: () => {}, write: null, openApp: () => {} };
  const press = () => pressButton(context, callback, 'Order');
  await Promise.all([press(), press()]);
  await press();
  expect(said).toEqual(['Poured', 'Poured']);
});

test('a late response from a bot does nothing after the user has opened another screen', async () => {
  navigationRef.open([{ name: 'TgChat' }], { name: 'TgChat' }, () => {});
  const message = make('message', { chat_id: 1, id: 2, sender_id: make('messageSenderUser', { user_id: 7 }) });
  const callback = make('inlineKeyboardButtonTypeCallback', { data: 'eA==' });
  const login = make('inlineKeyboardButtonTypeLoginUrl', { url: 'https://own.example/', id: 1 });
  const cases: [td.InlineKeyboardButtonType, Answer][] = [
    [callback, make('callbackQueryAnswer', { text: 'Poured' })],
    [callback, make('callbackQueryAnswer', { url: 'https://tea.example/' })],
    [callback, make('callbackQueryAnswer', { url: 'https://t.me/hillwalkers' })],
    [login, make('loginUrlInfoOpen', { url: 'https://signed.example/' })],
  ];
  said.length = 0;
  for (const [type, answer] of cases) {
    const invoke = async () => {
      navigationRef.dispatch({ type: 'PUSH', payload: { name: 'TgChat' } });
      return answer as never;
    };
    const onLink = () => void said.push('opens a chat');
    await pressButton({ client: { invoke }, message, onLink, write: null, openApp: () => {} }, type, 'Order');
  }
  expect(said).toEqual([]);
  navigationRef.close();
});

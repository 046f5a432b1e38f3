import type * as td from '../../mobile/src/tg-core/td';
import { arrive } from './chats';
import type { Client } from './client';
import { textContent } from './contents';
import { make } from './records';
import { onSent } from './sending';
import { TEA_HOST } from './tea-shop/server';
import type { Chat, Message, World } from './world';

/** The delay before a bot answers. */
export const BOT_MS = 300;
export const TEA_ROUND = 550_160;
export const TEA_APP = `https://${TEA_HOST}/`;
export const GIF_BOT = 550_161;

const button = (text: string, type: td.InlineKeyboardButtonType, style: 'Default' | 'Primary' | 'Danger' = 'Default') =>
  make('inlineKeyboardButton', { text, type, style: make(`buttonStyle${style}`) });
const callback = (data: string) => make('inlineKeyboardButtonTypeCallback', { data: Buffer.from(data).toString('base64') });

/** Every kind of button once, under a message of the tea bot. */
export const allButtons = (me: number): td.ReplyMarkup =>
  make('replyMarkupInlineKeyboard', {
    rows: [
      [button('Milk first', callback('milk'), 'Primary'), button('Tea first', callback('tea'), 'Primary')],
      [
        button('Ask the kettle', callback('never')),
        button('Where tea grows', make('inlineKeyboardButtonTypeUrl', { url: 'https://tea.example/map' })),
      ],
      [
        button('Sign in to the tea shop', make('inlineKeyboardButtonTypeLoginUrl', { url: 'https://tea.example/login', id: 1 })),
        button('Order', make('inlineKeyboardButtonTypeWebApp', { url: TEA_APP })),
      ],
      [
        button(
          'Offer a biscuit',
          make('inlineKeyboardButtonTypeSwitchInline', { query: 'biscuit', target_chat: make('targetChatCurrent') }),
        ),
        button('Who pays?', make('inlineKeyboardButtonTypeUser', { user_id: me })),
      ],
      [
        button('Copy the recipe', make('inlineKeyboardButtonTypeCopyText', { text: 'One bag, four minutes, no talking' })),
        button('Sold out', make('inlineKeyboardButtonTypeDisabled')),
      ],
      [button('Kettle Dash', make('inlineKeyboardButtonTypeCallbackGame')), button('Pay £2.40', make('inlineKeyboardButtonTypeBuy'))],
      [button('Empty the pot', make('inlineKeyboardButtonTypeCallbackWithPassword', { data: 'ZW1wdHk=' }), 'Danger')],
    ],
  });

const keys = (one_time: boolean, ...rows: string[][]): td.ReplyMarkup =>
  make('replyMarkupShowKeyboard', {
    rows: rows.map((row) =>
      row.map((text) =>
        make('keyboardButton', {
          text,
          type: text === 'Open the tea shop' ? make('keyboardButtonTypeWebApp', { url: TEA_APP }) : make('keyboardButtonTypeText'),
        }),
      ),
    ),
    resize_keyboard: true,
    one_time,
    is_personal: true,
  });

const key = (text: string, type: td.KeyboardButtonType) => make('keyboardButton', { text, type });

/** Every kind of key once. Without `resize_keyboard`, the keys have their full height. */
const allKeys = (): td.ReplyMarkup =>
  make('replyMarkupShowKeyboard', {
    is_personal: true,
    rows: [
      [key('Milk, please', make('keyboardButtonTypeText')), key('Open the tea shop', make('keyboardButtonTypeWebApp', { url: TEA_APP }))],
      [
        key('Share my number', make('keyboardButtonTypeRequestPhoneNumber')),
        key('Share where I am', make('keyboardButtonTypeRequestLocation')),
      ],
      [key('Ask everybody', make('keyboardButtonTypeRequestPoll')), key('Choose a friend', make('keyboardButtonTypeRequestUsers'))],
      [key('Choose a chat', make('keyboardButtonTypeRequestChat')), key('Make a bot', make('keyboardButtonTypeRequestManagedBot'))],
    ],
  });

/** The tea bot's commands, each with its answer. */
export const TEA_COMMANDS: readonly (readonly [
  command: string,
  about: string,
  answer: string,
  markup?: (world: World) => td.ReplyMarkup,
])[] = [
  [
    'start',
    'Begin',
    'Hello! I count cups so that nobody has to. What will it be?',
    () => keys(false, ['A cup of tea', 'Two cups'], ['Whose turn is it?', 'Open the tea shop']),
  ],
  [
    'round',
    'Who makes the tea today',
    'The kettle has spoken: **it is your turn**. It was your turn yesterday too. The kettle is fair, but it remembers.',
  ],
  ['buttons', 'Every kind of button', 'All my buttons, on one tray:', ({ me }) => allButtons(me)],
  ['size', 'Choose a cup, once', 'How big?', () => keys(true, ['Small', 'Large'], ['A bucket'])],
  ['keys', 'Every kind of key', 'All my keys, on one board:', allKeys],
  ['quiet', 'Put the keyboard away', 'Shh. Tea is for listening.', () => make('replyMarkupRemoveKeyboard')],
];

const REPLIES: readonly (readonly [RegExp, string])[] = [
  [/turn/i, 'Yours. It is written in the leaves.'],
  [/cup|tea|чаю?/i, 'Noted: one more. The kettle is on.'],
  [/small|large|bucket/i, 'A good size. It says a lot about you.'],
];

export function botAnswer(world: World, words: string): { content: td.MessageContent; reply_markup?: td.ReplyMarkup } {
  const command = TEA_COMMANDS.find(([name]) => words.startsWith(`/${name}`));
  if (command) {
    const [, , answer, markup] = command;
    return { content: textContent(answer), ...(markup && { reply_markup: markup(world) }) };
  }
  return { content: textContent(REPLIES.find(([pattern]) => pattern.test(words))?.[1] ?? 'I only understand tea. Try /start.') };
}

/** Shows or removes a bot's keyboard. The chat keeps a keyboard until the next one. */
export function showKeyboard(client: Client, chat: Chat, message: Message): void {
  const { reply_markup } = message;
  if (reply_markup?.['@type'] !== 'replyMarkupShowKeyboard' && reply_markup?.['@type'] !== 'replyMarkupRemoveKeyboard') return;
  const isShown = reply_markup['@type'] === 'replyMarkupShowKeyboard';
  chat.record.reply_markup_message_id = isShown ? message.id : 0;
  client.emit('updateChatReplyMarkup', { chat_id: chat.record.id, ...(isShown && { reply_markup_message: make('message', message) }) });
}

export function connectBots(): void {
  onSent((client, chat, { content }) => {
    if (chat.record.id !== TEA_ROUND || content['@type'] !== 'messageText') return;
    client.later(BOT_MS, () => {
      const { content: answer, ...more } = botAnswer(client.world, content.text.text);
      showKeyboard(client, chat, arrive(client, chat, answer, more));
    });
  });
}

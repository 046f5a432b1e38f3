/*
 * Plays the bots' side of the app: button presses, start messages, reply keyboards, inline results
 * and web apps. An inline query stores the message content behind each result in the session, and
 * sending a result later looks it up there by query and result id, so the query has to come first.
 * Messages to a bot go through begin and finish, and the slower answers wait BOT_MS to feel like a
 * bot at work.
 */
import type * as td from '../../../mobile/src/tg-core/td';
import { BOT_MS, GIF_BOT, TEA_APP, TEA_ROUND, showKeyboard } from '../bots';
import { announceChat, arrive, chatOf } from '../chats';
import type { Client } from '../client';
import { animationOf, audioOf, documentOf, photoOf, textContent, videoOf, voiceContent } from '../contents';
import { make, ok } from '../records';
import { Refusal } from '../refusal';
import { begin, finish } from '../sending';
import { stickerNamed } from '../stickers';
import { nextNumber, text, wholeMessage } from '../world';
import type { Handlers } from './handler';
import { messageOf } from './history';
import { clearDraft } from './sending';

const pause = (client: Client, ms: number) => new Promise<void>((done) => client.later(ms, done));
/**
 * `more` goes in front of the "#", so a query string must bring its own "?".
 */
const appUrl = (more = '') => make('webAppUrl', { url: `${TEA_APP}${more}#tgWebAppVersion=9.0&tgWebAppPlatform=desktop` });

/** The inline results of a bot, page by page. Each page has other kinds of results. */
function offers({ world }: Client, bot: number, query: string): (readonly [result: td.InlineQueryResult, content: td.MessageContent])[][] {
  // Numbers come from the world's counter, so results that repeat the same animation still have
  // ids of their own.
  const id = () => String(nextNumber(world));
  // A blank query counts as "tea", so the titles are never left without a word.
  const words = query.trim() || 'tea';
  if (bot === GIF_BOT)
    return [
      ['tea', 'cat'],
      ['rain', 'cat'],
      ['tea', 'rain'],
    ].map((page) =>
      [...page, ...page, ...page, ...page].map((name) => {
        const animation = animationOf(world, name);
        return [
          make('inlineQueryResultAnimation', { id: id(), animation, title: `${name}: ${words}` }),
          make('messageAnimation', { animation, caption: text('') }),
        ];
      }),
    );
  const [photo, video, sticker, audio] = [photoOf(world, 'lunch', 51), videoOf(world), stickerNamed(world, 'cup'), audioOf(world)];
  const document = documentOf(world, 'Handrail section.pdf');
  const { voice_note } = voiceContent(world, 6);
  const location = make('location', { latitude: 53.7997, longitude: -1.5492 });
  const venue = make('venue', { location, title: 'The Patient Kettle', address: '4 Granary Wharf, Leeds' });
  const contact = make('contact', { first_name: 'Tea', last_name: 'Emergency', phone_number: '447700900199' });
  const article = (title: string, said: string) =>
    [make('inlineQueryResultArticle', { id: id(), title, description: said }), textContent(said)] as const;
  // In each pair the first part is shown in the result list and the second is what gets sent. Both
  // use the same media object, so the sent message matches the result that was picked.
  return [
    [
      article(`One ${words}, please`, `One ${words}, please. And thank you.`),
      [
        make('inlineQueryResultPhoto', { id: id(), photo, title: 'The whole table' }),
        make('messagePhoto', { photo, caption: text(words) }),
      ],
      [make('inlineQueryResultSticker', { id: id(), sticker }), make('messageSticker', { sticker })],
    ],
    [
      [make('inlineQueryResultVideo', { id: id(), video, title: 'Up to the cairn' }), make('messageVideo', { video, caption: text('') })],
      [make('inlineQueryResultAudio', { id: id(), audio }), make('messageAudio', { audio, caption: text('') })],
      [
        make('inlineQueryResultDocument', { id: id(), document, title: 'Handrail section' }),
        make('messageDocument', { document, caption: text('') }),
      ],
      [
        make('inlineQueryResultVoiceNote', { id: id(), voice_note, title: 'The kettle, live' }),
        make('messageVoiceNote', { voice_note, caption: text('') }),
      ],
    ],
    [
      [make('inlineQueryResultVenue', { id: id(), venue }), make('messageVenue', { venue })],
      [make('inlineQueryResultLocation', { id: id(), location, title: 'Meet here' }), make('messageLocation', { location })],
      [make('inlineQueryResultContact', { id: id(), contact }), make('messageContact', { contact })],
      article('Nothing, thanks', 'Nothing for me, thanks.'),
    ],
  ];
}

/**
 * The keys are the decoded data of the buttons. Any other data is refused as if the bot didn't
 * respond.
 */
const ANSWERS: Readonly<Record<string, Partial<td.callbackQueryAnswer>>> = {
  milk: { text: 'Milk first. The kettle is not angry, just disappointed.', show_alert: true },
  tea: { text: 'Tea first: correct.' },
};

export const botHandlers: Handlers = {
  async getCallbackQueryAnswer(client, { chat_id, message_id, payload }) {
    messageOf(client, chat_id, message_id);
    await pause(client, BOT_MS);
    // The data arrives as base64: "bWlsaw==" becomes "milk". A payload of a kind without data
    // becomes an empty string.
    const data = payload && 'data' in payload ? Buffer.from(payload.data ?? '', 'base64').toString() : '';
    const answer = ANSWERS[data];
    if (!answer) throw new Refusal(502, 'The bot is not responding');
    return make('callbackQueryAnswer', answer);
  },
  getLoginUrlInfo: () => make('loginUrlInfoOpen', { url: 'https://tea.example/login?signed=in', skip_confirmation: false }),

  sendBotStartMessage(client, { chat_id, parameter = '' }) {
    const chat = chatOf(client, chat_id);
    // Trimming leaves a plain "/start" if there is no parameter, while "cup" gives "/start cup".
    const message = begin(client, chat, textContent(`/start ${parameter}`.trim()), {});
    // Taken before finish, so the answer describes the message as begin left it.
    const answer = wholeMessage(message);
    finish(client, chat, message);
    return answer;
  },
  deleteChatReplyMarkup(client, { chat_id, message_id }) {
    const { record, messages } = chatOf(client, chat_id);
    const message = messages.find(({ id }) => id === message_id);
    const markup = message?.reply_markup;
    // Answers "ok" without a change if the chat has moved on to another keyboard or the message no
    // longer carries one.
    if (record.reply_markup_message_id !== message_id || markup?.['@type'] !== 'replyMarkupShowKeyboard') return ok;
    if (!markup.one_time) throw new Refusal(400, 'Do not need to delete non one-time keyboard');
    // The chat keeps the keyboard, marked as used.
    message!.reply_markup = { ...markup, is_personal: false };
    client.emit('updateChatReplyMarkup', { chat_id: record.id, reply_markup_message: make('message', message!) });
    return ok;
  },

  // The offset is the page number as text. An empty one means page 0, the first two pages answer
  // with "1" and "2" as the next offset, and the last with an empty one. An offset past the end
  // gives an empty page.
  async getInlineQueryResults(client, { bot_user_id = 0, query = '', offset = '' }) {
    await pause(client, BOT_MS);
    const pages = offers(client, bot_user_id, query);
    const at = Number(offset) || 0;
    const page = pages[at] ?? [];
    // Each page gets its own query id, so a result can be sent only with the id of the page it
    // came on.
    const inline_query_id = String(nextNumber(client.world));
    client.session.offers.set(inline_query_id, new Map(page.map(([result, content]) => [result.id, content])));
    return make('inlineQueryResults', {
      inline_query_id,
      results: page.map(([result]) => result),
      next_offset: at + 1 < pages.length ? String(at + 1) : '',
      ...(bot_user_id === TEA_ROUND &&
        at === 0 && {
          button: make('inlineQueryResultsButton', {
            text: 'Choose your cup first',
            type: make('inlineQueryResultsButtonTypeStartBot', { parameter: 'cup' }),
          }),
        }),
    });
  },
  sendInlineQueryResultMessage(client, { chat_id, topic_id, options, query_id, result_id = '' }) {
    const chat = chatOf(client, chat_id);
    const content = client.session.offers.get(String(query_id))?.get(result_id);
    // Checked before clearDraft, so a failed request leaves the draft as it was.
    if (!content) throw new Refusal(400, 'Inline query result not found');
    clearDraft(client, chat, topic_id);
    // The stored content doesn't say whose it is, but only GIF_BOT offers animations, so the type
    // is enough to tell.
    const bot = content['@type'] === 'messageAnimation' ? GIF_BOT : TEA_ROUND;
    const message = begin(client, chat, content, { topic: topic_id, options }, { via_bot_user_id: bot });
    const answer = wholeMessage(message);
    finish(client, chat, message);
    return answer;
  },

  openWebApp(client, { chat_id }) {
    chatOf(client, chat_id);
    // A new number for each launch, kept in the session as the latest one.
    client.session.lastLaunch = String(nextNumber(client.world));
    return make('webAppInfo', { launch_id: client.session.lastLaunch, url: appUrl() });
  },
  getMainWebApp: (_, { start_parameter = '' }) =>
    make('mainWebApp', {
      url: appUrl(start_parameter && `?tgWebAppStartParam=${encodeURIComponent(start_parameter)}`),
      mode: make('webAppOpenModeFullSize'),
    }),
  searchWebApp({ world }, { web_app_short_name = '' }) {
    if (web_app_short_name !== 'shop') throw new Refusal(404, 'Not Found');
    return make('foundWebApp', {
      web_app: make('webApp', {
        short_name: 'shop',
        title: 'The tea shop',
        description: 'Order without getting up.',
        photo: photoOf(world, 'lunch', 52),
      }),
    });
  },
  // An empty parameter adds nothing to the address. Any other is encoded, so "a b" becomes "a%20b"
  // and can't break the query.
  getWebAppLinkUrl: (_, { start_parameter = '' }) =>
    appUrl(start_parameter && `?tgWebAppStartParam=${encodeURIComponent(start_parameter)}`),
  getWebAppUrl: () => appUrl(),
  // Takes the bot's user id as the chat id, since a private chat has the same id as its user. The
  // account's own message goes out at once and the bot's answer follows after BOT_MS.
  sendWebAppData(client, { bot_user_id, button_text = '', data = '' }) {
    const chat = chatOf(client, bot_user_id);
    announceChat(client, chat.record.id);
    const message = begin(client, chat, make('messageWebAppDataSent', { button_text }), {});
    finish(client, chat, message);
    // The answer has to arrive first, because showKeyboard takes that message. It quotes no more
    // than 200 characters of the data.
    client.later(BOT_MS, () => showKeyboard(client, chat, arrive(client, chat, textContent(`The shop says: \`${data.slice(0, 200)}\``))));
    return ok;
  },
  closeWebApp: () => ok,
};

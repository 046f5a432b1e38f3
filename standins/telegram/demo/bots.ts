import type * as td from '../../../mobile/src/tg-core/td';
import { GIF_BOT, TEA_APP, TEA_COMMANDS, TEA_ROUND, allButtons, botAnswer } from '../bots';
import { textContent } from '../contents';
import { make, type Part } from '../records';
import { type World, fromUser, nextMessageId, text } from '../world';
import { addPrivate, readUpTo, sortByDate, username } from './chats';
import { chatPhotoOf } from './people';
import { tell } from './script';
import * as talk from './talk';

export const WEATHER_BOT = 550_162;
export const POLL_BOT = 550_163;

const command = ([name, about]: readonly [string, string, ...unknown[]]) => make('botCommand', { command: name, description: about });

/** The commands of the bots in a group. */
export const groupCommands = (): td.botCommands[] => [
  make('botCommands', { bot_user_id: TEA_ROUND, commands: TEA_COMMANDS.slice(1, 3).map(command) }),
  make('botCommands', {
    bot_user_id: WEATHER_BOT,
    commands: [
      ['rain', 'Will it?'],
      ['boots', 'Which ones'],
    ].map(([name, about]) => command([name!, about!])),
  }),
  make('botCommands', { bot_user_id: POLL_BOT, commands: [command(['decide', 'Let the group decide'])] }),
];

function addBot(world: World, id: number, name: string, bot: string, type: Part<'userTypeBot'> = {}, picture?: 'lunch' | 'cat'): void {
  const photo = picture && chatPhotoOf(world, bot, { kind: 'emblem', scene: picture, seed: 8, width: 160 });
  world.users.set(
    id,
    make('user', {
      id,
      first_name: name,
      usernames: username(bot),
      type: make('userTypeBot', { can_join_groups: true, ...type }),
      have_access: true,
      accent_color_id: id % 7,
      ...(photo && {
        profile_photo: make('profilePhoto', { id: String(id), small: photo.small, big: photo.big, minithumbnail: photo.minithumbnail! }),
      }),
    }),
  );
}

export function tellBots(world: World, now: number): void {
  addBot(
    world,
    TEA_ROUND,
    'Tea Round',
    'tearound_bot',
    { has_main_web_app: true, is_inline: true, inline_query_placeholder: 'What would you like?', active_user_count: 4200 },
    'lunch',
  );
  addBot(world, GIF_BOT, 'GIF', 'gif', { is_inline: true, inline_query_placeholder: 'Search GIFs' }, 'cat');
  addBot(world, WEATHER_BOT, 'Weather Up Top', 'weather_up_top_bot');
  addBot(world, POLL_BOT, 'Round Robin', 'round_robin_bot');
  world.userInfo.set(TEA_ROUND, {
    bot_info: make('botInfo', {
      short_description: 'Counts cups so that nobody has to.',
      description: 'Whose turn is it to make the tea? The kettle knows.',
      menu_button: make('botMenuButton', { text: 'Tea shop', url: TEA_APP }),
      commands: TEA_COMMANDS.map(command),
    }),
  });

  const chat = addPrivate(world, TEA_ROUND);
  const answer = (words: string, date: number) => {
    const id = nextMessageId(chat);
    chat.messages.push({ id, chat_id: TEA_ROUND, sender_id: fromUser(TEA_ROUND), date, ...botAnswer(world, words) });
    return id;
  };
  for (const { content, date } of tell(world, { chat, now }, talk.TEA))
    if (content['@type'] === 'messageText' && content.text.text === '/start') answer('/start', date + 1);
  sortByDate(chat);
  const last = chat.messages.at(-1)!.date;
  answer('turn', last + 1);
  const invoice = make('messageInvoice', {
    product_info: make('productInfo', { title: 'Tea for four', description: text('Four cups, one pot, no argument.') }),
    currency: 'GBP',
    total_amount: 960,
    start_parameter: 'four',
  });
  const extras: [td.MessageContent, td.ReplyMarkup?][] = [[textContent('All my buttons, on one tray:'), allButtons(world.me)], [invoice]];
  for (const [content, reply_markup] of extras)
    chat.messages.push({
      id: nextMessageId(chat),
      chat_id: TEA_ROUND,
      sender_id: fromUser(TEA_ROUND),
      date: last + 5,
      content,
      ...(reply_markup && { reply_markup }),
    });
  const keyboard = chat.messages.find(({ reply_markup }) => reply_markup?.['@type'] === 'replyMarkupShowKeyboard');
  chat.record.reply_markup_message_id = keyboard?.id ?? 0;
  readUpTo(chat);
}

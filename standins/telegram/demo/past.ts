/*
 * Fills a chat with invented older messages, so that long histories need no handwritten script.
 * The banks hold short talks as plain text; talksOf parses them, and tellPast deals them out like
 * cards, casts people of the chat in the roles, fills in the words in braces and spreads the dates
 * evenly over a span of days. A single seeded random drives every choice in code order, so adding
 * or moving one draw changes everything that follows it in the history.
 */
import { type Random, createRandom } from '../../site/demo/random';
import type { SceneName } from '../../site/demo/scenes';
import { photoContent } from '../contents';
import { make } from '../records';
import { stickerNamed } from '../stickers';
import { type Chat, type Message, type World, fromUser, nextMessageId, text } from '../world';
import { reactionsOf } from './script';

const DAY = 86_400;

/** Short conversations for a chat's older history. A, B and C are random people of the chat. Words in braces are replaced at random. */
export const BANKS = {
  home: `
A: Are you passing a shop?
B: I can be. What for?
A: {thing}. And something nice.

A: The cat has brought us a {gift}.
B: Alive?
A: Philosophically.

A: Home in twenty
B: Kettle's on

A: What was the name of that {place}?
B: The one with the chairs or the one with the view?
A: The one with the {thing}.
B: Ah. "Sunday's". It's closed on Sundays.

A: Did you lock the back door?
B: Yes
B: I think so
B: Going back to look

A: Your turn to choose the film
B: The one about the {gift}?
A: We've seen that twice.
B: Third time's the charm

A: I fixed the tap!
B: And the sound?
A: The sound is new.

A: Love you
B: What did you break`,
  walks: `
A: Who's in on {day}?
B: Me!
C: If the knee agrees.

A: Weather says {weather}.
B: The weather always says {weather}.
C: Jackets, then.

A: Has anyone seen a blue glove?
B: Left or right?
A: It's a glove, {B}. It's both until you put it on.

A: The path by the {place} is closed until {day}.
B: We can go round by the wall.
A: Add half an hour and two arguments.

A: 11.4 km, 380 m up, no complaints
B: One complaint
A: One complaint, withdrawn

A: Welcome to everybody who joined this week!
B: Hello! Do I need proper boots?
C: You need proper socks. Boots are a detail.

A: The bus back leaves at {time}, not later
B: Last time it left earlier
A: Last time we were later

A: Found: one sandwich, near the {place}. Slightly shared with a sheep.
B: Not mine. Not any more.

A: Thanks for leading, {B}!
B: I just walked in front. You all followed.

A: Is the {place} worth the detour?
B: For the view, yes. For the café, twice.`,
  plots: `
A: Who left the hose on?
B: Not me, I was at the compost.
A: The compost says otherwise.

A: Spare {thing} at plot {n}, help yourselves
B: Thank you! I leave you beans.

A: Slugs: 4, lettuce: 0
B: Try eggshells.
C: Try ducks.

A: The water is off on {day} from {time}
B: Thanks for telling us!

A: Is it too early for {thing}?
B: It's always too early and then too late.

A: Delivery of manure at {time}. Bring a smile and a shovel.
B: Bringing a shovel.

A: The gate code is the same. Please stop asking it here.
B: What was it again?`,
  chess: `
A: Thursday at {time}, back room
B: I'll bring the clock that works.

A: 1. e4
B: Here we go again
A: You can't be tired of e4.
B: I can be tired of YOUR e4.

A: Who won the simultaneous?
B: The tea lady. Eleven boards, no losses.`,
  ukrainian: `
A: Кава?
B: Завжди.
A: За пів години біля {place}.

A: Ти бачив прогноз?
B: Бачив. Не вірю.
A: Беремо дощовики.

A: Скинь, будь ласка, трек із суботи.
B: Шукаю… Він починається з мого під'їзду, не смійся.

A: Як Лідс?
B: Дощить українською.

A: Знайшов твої рукавиці.
B: Де?
A: На моїх руках.

A: Мій приймач зловив {place}!
B: І що там?
A: Погода. Теж дощ.`,
} as const;

/**
 * The keys are the names used in braces in BANKS. A name without an entry here is replaced by
 * itself, without the braces. The Ukrainian bank doesn't read this table.
 */
const WORDS: Readonly<Record<string, readonly string[]>> = {
  thing: ['milk', 'matches', 'lemons', 'bread', 'courgettes', 'string', 'onions', 'candles'],
  gift: ['mouse', 'sock that is not ours', 'leaf', 'very small frog'],
  place: ['mill', 'old bridge', 'tarn', 'quarry', 'viaduct', 'chapel'],
  day: ['Saturday', 'Sunday', 'Thursday', 'bank holiday Monday'],
  weather: ['rain', 'showers', 'sunny spells', 'wind'],
  time: ['nine', 'half past nine', 'ten', 'four', 'half past six'],
  n: ['3', '7', '12', '14b', '21'],
};
const UKRAINIAN_PLACES = ['старого млина', 'вокзалу', 'ратуші', 'трамвайного депо'];

const REACTIONS = ['👍', '❤️', '😂', '🔥'];
const PICTURES: readonly SceneName[] = ['hills', 'street', 'harbour', 'lunch', 'cat', 'mill'];

export interface Past {
  bank: keyof typeof BANKS;
  people: readonly number[];
  /**
   * The exact number of messages, not of talks: the last talk is cut short to fit.
   */
  count: number;
  /** The days before now on which the history begins and ends. */
  from: number;
  /**
   * Must be smaller than from, or the dates would stand still or run backwards.
   */
  to: number;
  more?: Partial<Message>;
}

/**
 * A blank line separates two talks. The first letter of a line gives the role, so "B: Yes" becomes
 * { who: 1, words: 'Yes' }. Three characters are cut off for the letter, the colon and the space,
 * so each line in a bank needs exactly that prefix.
 */
const talksOf = (bank: keyof typeof BANKS) =>
  BANKS[bank]
    .trim()
    .split('\n\n')
    .map((talk) => talk.split('\n').map((line) => ({ who: line.charCodeAt(0) - 65, words: line.slice(3) })));

/** Adds older messages to a chat, the oldest first. */
export function tellPast(world: World, chat: Chat, now: number, { bank, people, count, from, to, more = {} }: Past, seed = 1): void {
  // The seed comes from the chat, so a chat gets the same choices each time. Mira's id 550101
  // gives 9723, plus 1 makes 9724. Math.abs keeps the seed from going negative when a chat id is.
  const random = createRandom(Math.abs(chat.record.id % 10_007) + seed);
  const talks = talksOf(bank);
  // Long histories share a few pictures.
  const pictures = count > 60 ? PICTURES.map((scene, at) => photoContent(world, scene, 60 + at)) : [];
  const start = now - from * DAY;
  // Seconds per message. For 900 messages from 300 to 20 days ago that is 280 × 86400 / 900 =
  // 26880, about seven and a half hours.
  const pace = ((from - to) * DAY) / count;
  let [at, deck] = [0, random.shuffle(talks)];
  while (at < count) {
    // No talk repeats until the whole deck has been used. pop() empties the deck, so shuffle has
    // to return an array other than talks.
    if (deck.length === 0) deck = random.shuffle(talks);
    // Roles are cast anew for each talk. With only two people C wraps round to the same person as
    // A, since 2 % 2 is 0. The list of people must not be empty.
    const cast = random.shuffle(people);
    const drawn: Record<string, string> = {};
    let date = Math.round(start + at * pace);
    for (const { who, words } of deck.pop()!.slice(0, count - at)) {
      const speaker = cast[who % cast.length]!;
      const filled = words.replace(/\{(\w+)\}/g, (_, name: string) => {
        if (/^[A-C]$/.test(name)) return world.users.get(cast[(name.charCodeAt(0) - 65) % cast.length]!)!.first_name;
        // Remembers the word for the rest of the talk, so that {weather} in the answer is the same
        // as in the question.
        return (drawn[name] ??= random.pick(bank === 'ukrainian' ? UKRAINIAN_PLACES : (WORDS[name] ?? [name])));
      });
      // Short histories have no pictures, and then no random number is drawn here either.
      const picture = pictures.length > 0 && random.next() < 0.02;
      chat.messages.push({
        id: nextMessageId(chat),
        chat_id: chat.record.id,
        sender_id: fromUser(speaker),
        ...(speaker === world.me && { is_outgoing: true }),
        date,
        content: picture
          ? random.pick(pictures)
          : random.next() < 0.015
            ? stickerOf(world, random)
            : make('messageText', { text: text(filled) }),
        ...(random.next() < 0.06 && {
          interaction_info: make('messageInteractionInfo', {
            reactions: reactionsOf([[random.pick(REACTIONS), [random.pick(people)]]], world.me),
          }),
        }),
        ...more,
      });
      // Lines of a talk follow each other within a minute, but never pass the time slot of the
      // next message. The next talk starts exactly at its own slot, so this limit keeps the dates
      // in order even when the pace is shorter than the pause.
      date = Math.min(date + random.between(6, 60), Math.round(start + (at + 1) * pace));
      at++;
    }
  }
}

const stickerOf = (world: World, random: Random) =>
  make('messageSticker', { sticker: stickerNamed(world, random.pick(['cup', 'boot', 'sun', 'laugh', 'sheep', 'robin'])) });

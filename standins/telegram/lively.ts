/*
 * Gives the simulated account a life of its own in two ways. Each message that the user has sent
 * to one of the friends starts a short sequence: it is read, typing shows, an answer arrives.
 * Independently, a timer walks every ready client through EVENTS, one command line per tick. Both
 * hang on startFriends, which is meant to run once, since each call adds another listener and
 * another timer.
 */
import { ANSWERS, moodOf } from '../site/demo/answers';
import { open } from './binding';
import { command } from './commands';
import type { Client } from './client';
import { make } from './records';
import { arrive } from './chats';
import { textContent } from './contents';
import { onSent } from './sending';
import { FRIENDS } from './demo/people';

/** What friends do by themselves, one event after another. These are command lines (see commands.ts). */
export const EVENTS: readonly string[] = [
  '/type Mira',
  '/say Mira The hedgehog loaf has lost an ear. We do not speak of it.',
  '/react Leeds in pictures 🔥',
  '/type Hill walkers Farah',
  '/say Hill walkers Farah: Who took the last flapjack? I count them, you know.',
  '/say Hill walkers Ned: What flapjack',
  '/read Тарас',
  '/say Тарас Крапка знову рухається! Допив.',
  '/record Reeds and roots June',
  '/voice Reeds and roots June: ',
  '/say Allotments Roz: Somebody has labelled all the marrows with names. Desmond the marrow is doing well.',
  '/photo Leeds in pictures Ten minutes ago, from the footbridge',
  '/react Reeds and roots ❤️',
  '/say Priya Third row, near the biscuits. I have my coat on your seat.',
  '/sticker Mira',
  '/say Reeds and roots Walter: Found the spirit level. It was under the other spirit level.',
];
/**
 * The 16 events take 16 × 22 s = 352 s, just under six minutes, for a client that is ready from
 * the first tick.
 */
const PAUSE_MS = 22_000;
const READS_MS = 1200;
/**
 * Counted from the moment of reading, not of sending, so an answer arrives 1200 + 2600 = 3800 ms
 * after the message was sent.
 */
const WRITES_MS = 2600;

/**
 * Holds user ids, which are compared with chat ids below. That works because a private chat has
 * the id of its user, and it keeps groups out. The two excluded keys get no small talk.
 */
const PEOPLE = new Set(FRIENDS.filter(({ key }) => key !== 'marcus' && key !== 'switchboard').map(({ id }) => id));

/** Makes friends answer messages in the language of each message. */
function answerLetters(): void {
  // One counter for all chats and clients. With three fitting answers, turns 0, 1, 2, 3 pick
  // answers 0, 1, 2, 0.
  let turn = 0;
  // Listeners run only after a message has got its final id, so failed messages and those still
  // scheduled are not answered.
  onSent((client, chat, { content }) => {
    const { id } = chat.record;
    if (!PEOPLE.has(id)) return;
    const words = content['@type'] === 'messageText' ? content.text.text : '';
    // A single Cyrillic letter is enough for Ukrainian: "OK, дякую" gives uk, while "OK" or a lone
    // emoji gives en.
    const language = /\p{Script=Cyrillic}/u.test(words) ? 'uk' : 'en';
    const fitting = ANSWERS[language][content['@type'] === 'messagePhoto' ? 'picture' : moodOf(words)];
    client.later(READS_MS, () => {
      void command(client, `/read ${id}`);
      client.emit('updateChatAction', {
        chat_id: id,
        sender_id: make('messageSenderUser', { user_id: id }),
        action: make('chatActionTyping'),
      });
    });
    // The counter moves when the answer arrives, not when it is planned, so overlapping
    // conversations still take different turns.
    client.later(READS_MS + WRITES_MS, () => arrive(client, chat, textContent(fitting[turn++ % fitting.length]!)));
  });
}

/** Makes friends write by themselves, as in a real account. */
export function startFriends(): void {
  answerLetters();
  const places = new WeakMap<Client, number>();
  // Without unref() at the end, this timer alone would keep the process running.
  setInterval(() => {
    for (const client of open) {
      // A client that isn't ready keeps its place, so it misses no event and starts with the first
      // one after signing in.
      if (!client.isReady) continue;
      const place = places.get(client) ?? 0;
      // Moves on before the command runs, so a line that fails is skipped instead of being tried
      // again at each tick.
      places.set(client, place + 1);
      // Undefined after the last event: the client then stays quiet, and the events don't start
      // over.
      const line = EVENTS[place];
      // Errors are ignored: the small second account lacks most of these chats.
      if (line) command(client, line).catch(() => {});
    }
  }, PAUSE_MS).unref();
}

/*
 * Generates the older messages of a chat from banks of short written talks. olderMessages picks
 * the talks that fit the people, casts and fills them in until there are enough lines, then gives
 * each talk a moment in office hours and spaces its lines from there. Rows come out oldest first.
 */
import { type ChatPlan, type Row, newRow } from './chats';
import { type Person, byLogin } from './people';
import type { Random } from './random';
import { ENGLISH, ENGLISH_SLOTS } from './talk-english';
import { UKRAINIAN, UKRAINIAN_SLOTS } from './talk-ukrainian';

interface Talk {
  language: 'en' | 'uk';
  lines: { speaker: string; text: string }[];
  speakers: string[];
}

function talksOf(language: Talk['language'], banks: Readonly<Record<string, string>>, kinds: readonly string[]): Talk[] {
  // A blank line separates talks. An unknown kind yields an empty text, which the filter drops.
  const texts = kinds.flatMap((kind) => (banks[kind] ?? '').trim().split('\n\n')).filter(Boolean);
  return texts.map((text) => {
    // A line such as "A: Hello" gives speaker "A" and text "Hello"; the speaker is one character,
    // followed by two that are skipped.
    const lines = text.split('\n').map((line) => ({ speaker: line.slice(0, 1), text: line.slice(3) }));
    return { language, lines, speakers: [...new Set(lines.map(({ speaker }) => speaker))] };
  });
}

/** Fills in names, random words, and the forms that depend on the speaker's gender. */
function tell(talk: Talk, cast: ReadonlyMap<string, Person>, random: Random): { from: string; text: string }[] {
  const slots = talk.language === 'uk' ? UKRAINIAN_SLOTS : ENGLISH_SLOTS;
  const drawn = new Map<string, string>();
  const fill = (name: string): string => {
    const person = cast.get(name);
    if (person) return talk.language === 'uk' ? person.called : person.short;
    // A slot keeps its first word for the whole talk, so that later lines speak of the same thing.
    // A name without a slot stands for itself.
    if (!drawn.has(name)) drawn.set(name, random.pick(slots[name] ?? [name]));
    return drawn.get(name)!;
  };
  return talk.lines.map(({ speaker, text }) => {
    const person = cast.get(speaker)!;
    // Slots are filled before the forms are chosen, so a slot's words may contain a form like
    // [he|she] too. The second form is for women.
    return {
      from: person.login,
      text: text.replace(/\{(\w+)\}/g, (_, name: string) => fill(name)).replace(/\[([^|\]]*)\|([^\]]*)\]/g, person.woman ? '$2' : '$1'),
    };
  });
}

const REACTIONS = ['👍', '❤️', '😂', '🙏', '🔥'];
const DAY = 86_400;

/** Returns random times in the office hours of the weekdays before `end`, oldest first. */
function momentsBefore(end: number, days: number, count: number, random: Random): number[] {
  const moments: number[] = [];
  while (moments.length < count) {
    const day = new Date((end - random.next() * days * DAY) * 1000);
    if (day.getUTCDay() === 0 || day.getUTCDay() === 6) continue;
    // Minutes above 59 carry over into hours, so the times run from about 8:20 to 17:20 UTC.
    const moment = day.setUTCHours(8, random.between(20, 560), random.between(0, 59), 0) / 1000;
    // Moving a day to office hours can push it past `end`, so late moments are drawn again. `days`
    // must reach back to a weekday that qualifies, or the loop doesn't finish.
    if (moment < end - 3600) moments.push(moment);
  }
  return moments.sort((one, other) => one - other);
}

/** Generates `count` older messages, which all come before `end`. */
export function olderMessages(plan: ChatPlan, count: number, end: number, topic: string | undefined, random: Random): Row[] {
  if (!plan.past || count === 0) return [];
  const people = plan.people.map(byLogin);
  const { talk: kinds, only, days } = plan.past;
  // With `only` set, nobody speaks English, which rules out the English talks in the filter below.
  const speaking = { en: only ? [] : people, uk: people.filter(({ speaks }) => speaks === 'uk') };
  const talks = [...talksOf('en', ENGLISH, kinds), ...talksOf('uk', UKRAINIAN, kinds)].filter(
    ({ language, speakers }) => speakers.length <= speaking[language].length,
  );
  if (talks.length === 0) throw new Error(`Nothing to talk about in ${plan.key}.`);

  const told: { from: string; text: string }[][] = [];
  let deck: Talk[] = [];
  for (let lines = 0; lines < count;) {
    // No talk repeats until the deck is used up. The deck is emptied by `pop`, so this relies on
    // shuffle returning a new array and leaving `talks` as it is.
    if (deck.length === 0) deck = random.shuffle(talks);
    const talk = deck.pop()!;
    const cast = random.shuffle(speaking[talk.language]);
    // The last talk is cut to reach `count` exactly: with 10 messages and talks of four lines, the
    // third keeps two.
    const made = tell(talk, new Map(talk.speakers.map((speaker, at) => [speaker, cast[at]!])), random).slice(0, count - lines);
    told.push(made);
    lines += made.length;
  }

  const rows: Row[] = [];
  let at = 0;
  for (const [index, moment] of momentsBefore(end, days, told.length, random).entries()) {
    // A talk that runs past the next moment delays the next talk, so talks don't overlap.
    at = Math.max(at + 60, moment);
    for (const { from, text } of told[index]!) {
      // Lines that would run beyond `end` are held at one minute before it. Several can then share
      // a time, and only their order in the array tells them apart.
      const row = newRow({ at: Math.min(at, end - 60), from, content: { kind: 'text', text }, topic });
      if (random.next() < 0.07)
        row.reactions = [[random.pick(REACTIONS), [random.pick(people.filter(({ login }) => login !== from)).login]]];
      rows.push(row);
      at += random.between(8, 90);
    }
  }
  return rows;
}

// Four business accounts that can be connected, and the people who write to them.
import { readFile } from 'node:fs/promises';
import { recording } from '../site/demo/documents';
import { ROUND_FILE } from '../site/demo/contents';
import { photograph, type SceneName } from '../site/demo/scenes';
import type { Seconds } from '../site/state';
import { newComment } from './graph';
import {
  type Account,
  addAccount,
  addPerson,
  type DirectMessage,
  emptyInstagram,
  type InstagramState,
  keepFile,
  newMessage,
  newNumber,
  threadWith,
} from './state';

const [HOUR, DAY] = [3600, 86_400];
const [CUSTOMER, SHOP] = [true, false];

type Line = [customer: boolean, ago: number, text: string, more?: 'photo' | 'video' | 'voice' | 'share' | 'story'];

interface AccountPlan {
  username: string;
  name: string;
  picture: SceneName;
  talks: Record<string, Line[]>;
  posts: { scene: SceneName; ago: number; caption: string; comments: [from: string, text: string, answer?: string][] }[];
}

const PLANS: readonly AccountPlan[] = [
  {
    username: 'mill.and.station',
    name: 'Mill & Station',
    picture: 'mill',
    talks: {
      'clara.builds': [
        [CUSTOMER, 3 * HOUR, 'Hi! Is the mill open to visitors on Saturday?'],
        [SHOP, 2.8 * HOUR, 'It is: from 10 to 16. Sturdy shoes, please.'],
        [CUSTOMER, 2.5 * HOUR, 'Perfect. We are five, is that all right?'],
        [CUSTOMER, 2.4 * HOUR, '', 'photo'],
      ],
      'пан.архітектор': [
        [CUSTOMER, 19 * HOUR, 'Доброго дня! Чи продаєте ви стару цеглу після розбирання?'],
        [CUSTOMER, 18.9 * HOUR, '', 'voice'],
      ],
      brick_and_bone: [
        [CUSTOMER, 30 * HOUR, 'Saw your stairs. How did you keep the old treads?', 'story'],
        [SHOP, 29 * HOUR, 'Turned them over: the underside was as good as new.'],
        [CUSTOMER, 28 * HOUR, 'Genius. This is ours:', 'video'],
      ],
      'tilda.walks': [
        [CUSTOMER, 4 * DAY, 'Could you lend us two lanterns for the street festival?'],
        [SHOP, 3.9 * DAY, 'Gladly. Fetch them on Friday?'],
        [CUSTOMER, 3.8 * DAY, 'Friday it is 🙏'],
      ],
      old_glass_co: [[CUSTOMER, 12 * DAY, 'We have 40 panes of cathedral glass left over. Interested?']],
    },
    posts: [
      {
        scene: 'mill',
        ago: 2 * DAY,
        caption: 'Six floors, one new roof.',
        comments: [
          ['clara.builds', 'What a light!', 'It lasts four minutes a day.'],
          ['old_glass_co', 'Is that our glass?'],
        ],
      },
      { scene: 'stairs', ago: 6 * DAY, caption: 'The treads, turned over.', comments: [['brick_and_bone', 'Teach us.']] },
      { scene: 'street', ago: 9 * DAY, caption: 'Winter lanterns are back.', comments: [] },
      {
        scene: 'paint',
        ago: 15 * DAY,
        caption: 'Which one for the doors?',
        comments: [
          ['tilda.walks', 'The second!'],
          ['clara.builds', 'The second.'],
        ],
      },
    ],
  },
  {
    username: 'theatre.cafe',
    name: 'Theatre Café',
    picture: 'lunch',
    talks: { 'tilda.walks': [[CUSTOMER, 5 * HOUR, 'A table for two at seven?']] },
    posts: [],
  },
  {
    username: 'roof.and.rain',
    name: 'Roof & Rain',
    picture: 'roof',
    talks: { 'clara.builds': [[CUSTOMER, 26 * HOUR, 'Do you mend slate?']] },
    posts: [],
  },
  { username: 'harbour.books', name: 'Harbour Books', picture: 'books', talks: {}, posts: [] },
];

async function fileOf(state: InstagramState, kind: Line[3]): Promise<DirectMessage['file']> {
  if (kind === 'photo') return { kind: 'image', blob: keepFile(state, 'image/jpeg', photograph('cat', 2).jpeg()) };
  if (kind === 'video') return { kind: 'video', blob: keepFile(state, 'video/mp4', await readFile(ROUND_FILE)) };
  return kind === 'voice' ? { kind: 'audio', blob: keepFile(state, 'audio/wav', recording(5)) } : null;
}

async function addTalk(state: InstagramState, account: Account, person: string, lines: readonly Line[], now: Seconds): Promise<void> {
  const thread = threadWith(state, account, person);
  for (const [customer, ago, text, more] of lines)
    thread.messages.push(
      newMessage(state, {
        from: customer ? person : account.id,
        created_at: Math.round(now - ago),
        text,
        file: await fileOf(state, more),
        link: more === 'story' ? { kind: 'reply_to', url: 'https://www.instagram.com/stories/mill.and.station/' } : null,
      }),
    );
}

/** Creates the state with which the demo starts. */
export async function demoInstagram(now: Seconds): Promise<InstagramState> {
  const state = emptyInstagram();
  const people = new Map<string, string>();
  const personOf = (username: string) => {
    const id = people.get(username) ?? newNumber(state);
    people.set(username, id);
    return addPerson(state, id, username).id;
  };
  for (const [at, { username, name, picture, talks, posts }] of PLANS.entries()) {
    const blob = (scene: SceneName, seed: number) => keepFile(state, 'image/jpeg', photograph(scene, seed).jpeg());
    const account = addAccount(state, { id: newNumber(state), username, name, picture: blob(picture, at) });
    for (const [who, lines] of Object.entries(talks)) await addTalk(state, account, personOf(who), lines, now);
    for (const { scene, ago, caption, comments } of posts.toReversed()) {
      const file = blob(scene, at + 3);
      const created_at = now - ago;
      const said = comments.map(([from, text, answer], place) => ({
        ...newComment(state, { from: personOf(from), text, created_at: created_at + HOUR * (place + 1) }),
        replies: answer ? [newComment(state, { from: account.id, text: answer, created_at: created_at + HOUR * (place + 1.5) })] : [],
      }));
      account.posts.unshift({
        id: newNumber(state),
        created_at,
        kind: 'IMAGE',
        caption,
        blob: file,
        thumbnail: file,
        likes: 12,
        comments: said,
      });
    }
  }
  return state;
}

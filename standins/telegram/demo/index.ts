/*
 * Builds the world that a demo account starts with, chosen by its name. The builders begin with a
 * world that knows only the bare id of its own user, then add the full person records, and after
 * that the stickers and chats where the account has them. People come first because the chat
 * scripts look them up in world.users. One now is handed down, so relative dates agree across the
 * account.
 */
import { make } from '../records';
import { addStickerSets } from '../stickers';
import { type World, emptyWorld } from '../world';
import { tellBots } from './bots';
import { addPrivate } from './chats';
import { tellGroups } from './groups';
import { FRIENDS, MARCUS, addPerson } from './people';
import { tellPersons } from './persons';
import { tell } from './script';
import { tellSettings } from './settings';
import { tellStories } from './stories';

/** The demo accounts: the full one, a small second one, and one without chats. */
export type AccountName = 'marcus' | 'second' | 'empty';

/** The full demo account: Marcus's private life. */
function marcusWorld(now: number): World {
  const world = emptyWorld(make('user', { id: MARCUS.id }));
  for (const person of [MARCUS, ...FRIENDS]) addPerson(world, person, now);
  addStickerSets(world);
  tellPersons(world, now);
  tellBots(world, now);
  tellGroups(world, now);
  tellStories(world, now);
  tellSettings(world, now);
  return world;
}

/** Marcus's second account, for selling bicycles. */
function secondWorld(now: number): World {
  const me = { key: 'second', id: 550_200, first: 'Marcus', last: 'on Wheels', username: 'marcus_on_wheels', seen: 0 };
  const world = emptyWorld(make('user', { id: me.id }));
  addPerson(world, me, now);
  // The people are added in the order of FRIENDS, not of this list. Callum gets a user record but
  // no chat below.
  for (const person of FRIENDS.filter(({ key }) => ['ned', 'luca', 'callum'].includes(key))) addPerson(world, person, now);
  addStickerSets(world);
  const says = (key: string, script: string) =>
    tell(world, { chat: addPrivate(world, FRIENDS.find((one) => one.key === key)!.id), now }, script);
  says('ned', '@ 2d 18:00\nned: Is this the bicycle number?\nned: Ring ring 🚲');
  says('luca', '@ 5h\n# unread marcus\nluca: [photo street 21] Is the green one still there?');
  return world;
}

/**
 * The last case, which the type narrows to 'empty', gets its own user and nothing else, not even
 * sticker sets.
 */
export function accountWorld(name: AccountName, now: number): World {
  if (name === 'marcus') return marcusWorld(now);
  if (name === 'second') return secondWorld(now);
  const me = { key: name, id: 550_201, first: 'Reed', last: '', seen: 0 };
  const world = emptyWorld(make('user', { id: me.id }));
  addPerson(world, me, now);
  return world;
}

import { addStickerSets } from '../stickers';
import { type World, emptyWorld } from '../world';
import { make } from '../records';
import { addBasicGroup, addPrivate, addSupergroup, muted, username } from './chats';
import { FRIENDS, MARCUS, addPerson } from './people';
import { tell } from './script';
import * as talk from './talk';

/** Who signs in: the whole demo, a second small account, or one without a chat. */
export type AccountName = 'marcus' | 'second' | 'empty';

function marcusWorld(now: number): World {
  const world = emptyWorld(make('user', { id: MARCUS.id }));
  addPerson(world, MARCUS, now);
  for (const friend of FRIENDS) addPerson(world, friend, now);
  addStickerSets(world);
  const person = (id: number, script: string) => {
    const chat = addPrivate(world, id);
    tell(world, { chat, now }, script);
    return chat;
  };
  const [mira, taras, , , , gwen, , , , hanna, , , luca, priya, switchboard] = FRIENDS.map(({ id }) => id) as number[];
  person(mira!, talk.MIRA).pins['main'] = 2;
  person(taras!, talk.TARAS);
  person(MARCUS.id, talk.SAVED);
  person(switchboard!, talk.SWITCHBOARD);
  person(gwen!, talk.GWEN);
  person(hanna!, talk.HANNA);
  person(priya!, talk.PRIYA);
  person(luca!, talk.LUCA);
  const family = addBasicGroup(world, { id: 410_001, member_count: 5 }, 'Reeds and roots', {
    kind: 'emblem',
    scene: 'lunch',
    seed: 2,
    width: 160,
  });
  tell(world, { chat: family, now }, talk.FAMILY);
  const walkers = addSupergroup(
    world,
    { id: 1_410_002, member_count: 214, usernames: username('hillwalkers_leeds') },
    'Hill walkers',
    {
      kind: 'emblem',
      scene: 'hills',
      seed: 4,
      width: 160,
    },
    { notification_settings: muted },
  );
  tell(world, { chat: walkers, now }, talk.WALKERS);
  const old = addBasicGroup(world, { id: 410_003, member_count: 2 }, 'Old flat hunt');
  tell(world, { chat: old, now }, talk.FLAT_HUNT);
  old.home = 'archive';
  return world;
}

export function accountWorld(name: AccountName, now: number): World {
  if (name === 'marcus') return marcusWorld(now);
  const me = {
    key: name,
    id: name === 'second' ? 550_200 : 550_201,
    first: name === 'second' ? 'Marcus' : 'Reed',
    last: name === 'second' ? 'on Wheels' : '',
    seen: 0,
  };
  const world = emptyWorld(make('user', { id: me.id }));
  addPerson(world, me, now);
  if (name === 'empty') return world;
  addStickerSets(world);
  return world;
}

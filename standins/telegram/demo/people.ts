/*
 * Defines the people of the demo and turns them into TDLib user records. A Person is the short
 * handwritten form; addPerson derives the rest from it, such as phone number, status, accent
 * colour and profile photo, and stores the result in world.users under the id. chatPhotoOf draws a
 * picture in the sizes that a chat photo needs and also serves chats that have an emblem instead
 * of a face. Much is computed from the id, so changing an id changes how that person looks.
 */
import type * as td from '../../../mobile/src/tg-core/td';
import { PEOPLE } from '../../site/demo/people';
import type { Look } from '../../site/demo/portraits';
import { fileFrom } from '../contents';
import { type Source, miniature } from '../media';
import { make, type Part } from '../records';
import type { World } from '../world';

/** The id of the contact that runs commands. */
export const SWITCHBOARD = 550_190;

export interface Person {
  /**
   * Names the portrait files and is what the demo code uses to pick a person, so it has to be
   * unique.
   */
  key: string;
  id: number;
  first: string;
  last: string;
  /**
   * Without one the user record has no usernames field at all.
   */
  username?: string;
  look?: Look;
  /** How long ago the person was online, in seconds: 0 for now, undefined if hidden. */
  seen?: number;
  /**
   * Also decides whether the phone number is visible: for people who aren't contacts it is left
   * empty.
   */
  contact?: boolean;
  /**
   * Not part of the user record. addPerson ignores it, and tellPersons copies it to
   * world.userInfo.
   */
  bio?: string;
}

/**
 * Borrows the face of a person from the office demo, so both demos show the same one. An unknown
 * login throws as soon as this module is loaded.
 */
const colleague = (login: string): Look => PEOPLE.find((one) => one.login === login)!.look;
const look = (background: string, skin: string, hair: string, style: Look['style'], clothes: string, more: Partial<Look> = {}): Look => ({
  background,
  skin,
  hair,
  style,
  clothes,
  ...more,
});

const HOUR = 3600;

/** The demo user. The people below are those he knows outside the office. */
export const MARCUS: Person = {
  key: 'marcus',
  id: 550_100,
  first: 'Marcus',
  last: 'Reed',
  username: 'marcus_reed',
  look: colleague('marcus'),
  seen: 0,
  bio: 'Old beams by day, wet boots by weekend.',
};

/**
 * Ids must be unique, since world.users is keyed by them. The last three digits should differ too,
 * because they end the phone numbers of contacts. An entry without seen, such as Callum's, hides
 * when the person was online.
 */
export const FRIENDS: readonly Person[] = [
  {
    key: 'mira',
    id: 550_101,
    first: 'Mira',
    last: 'Reed',
    username: 'mirareed',
    look: look('#f0b7a4', '#f3cbb0', '#7a3b22', 'long', '#2f6f6a'),
    seen: 0,
    contact: true,
    bio: 'Bakes first, asks later.',
  },
  {
    key: 'taras',
    id: 550_102,
    first: 'Тарас',
    last: 'Бондар',
    username: 'taras_bondar',
    look: colleague('taras'),
    seen: 0.6 * HOUR,
    contact: true,
    bio: 'Кава, гори, старі радіоприймачі.',
  },
  {
    key: 'june',
    id: 550_103,
    first: 'June',
    last: 'Reed',
    look: look('#cfd8a8', '#f4cfb5', '#d8d3ca', 'bob', '#7d5a9b', { glasses: true }),
    seen: 3 * HOUR,
    contact: true,
  },
  {
    key: 'walter',
    id: 550_104,
    first: 'Walter',
    last: 'Reed',
    look: look('#a9b7c6', '#efc0a0', '#c9c5bd', 'short', '#56704d', { glasses: true }),
    seen: 26 * HOUR,
    contact: true,
  },
  {
    key: 'ned',
    id: 550_105,
    first: 'Ned',
    last: 'Reed',
    username: 'ned_on_wheels',
    look: look('#8fc1c9', '#ecb894', '#3a2a20', 'curly', '#c4512f', { beard: true }),
    seen: 0.2 * HOUR,
    contact: true,
  },
  {
    key: 'gwen',
    id: 550_106,
    first: 'Gwen',
    last: 'Hartley',
    username: 'gwenhartley',
    look: look('#b7c98b', '#f2c9a8', '#a8492a', 'bun', '#2c4a6b'),
    seen: 1.5 * HOUR,
    contact: true,
    bio: 'Walk leader. There is no bad weather, only Ned in shorts.',
  },
  {
    key: 'idris',
    id: 550_107,
    first: 'Idris',
    last: 'Vaughan',
    look: look('#e8c07d', '#8a5a3c', '#1f1716', 'short', '#3f6f5a'),
    seen: 5 * HOUR,
  },
  {
    key: 'farah',
    id: 550_108,
    first: 'Farah',
    last: 'Siddiqui',
    username: 'farah_s',
    look: look('#c3a6d8', '#b97f57', '#1d1614', 'long', '#e5b93c'),
    seen: 0,
    contact: true,
  },
  {
    key: 'callum',
    id: 550_109,
    first: 'Callum',
    last: 'Boyd',
    look: look('#9fb8e0', '#f6d3b8', '#c9782f', 'side', '#30363f', { beard: true }),
  },
  {
    key: 'hanna',
    id: 550_110,
    first: 'Ганна',
    last: 'Коваль',
    username: 'hanna_koval',
    look: look('#f3d27a', '#f5cdb1', '#d9a441', 'bun', '#a83a55'),
    seen: 2 * HOUR,
    contact: true,
  },
  {
    key: 'roz',
    id: 550_111,
    first: 'Roz',
    last: 'Pickering',
    username: 'rozpickering',
    look: look('#9ad0b5', '#f0bf9d', '#8d8a88', 'curly', '#6b3f24', { glasses: true }),
    seen: 0.4 * HOUR,
  },
  {
    key: 'desmond',
    id: 550_112,
    first: 'Desmond',
    last: 'Clarke',
    look: look('#d98880', '#7a4e34', '#b8b2a7', 'none', '#465a3a', { beard: true }),
    seen: 7 * HOUR,
  },
  {
    key: 'luca',
    id: 550_113,
    first: 'Luca',
    last: 'Ferrante',
    username: 'luca_ferrante',
    look: look('#e3a6b5', '#dba27c', '#241c1a', 'side', '#f2efe6'),
    seen: 12 * HOUR,
  },
  { key: 'priya', id: 550_114, first: 'Priya', last: 'Nair', look: colleague('priya'), seen: 4 * HOUR, contact: true },
  {
    key: 'switchboard',
    id: SWITCHBOARD,
    first: 'Switchboard',
    last: '',
    username: 'switchboard',
    seen: 0,
    contact: true,
    bio: 'Write /help: I make things happen here.',
  },
];

/**
 * Kept out of FRIENDS, so the loops over friends pass it by; tellPersons adds it just before the
 * blocked chat. It has no look and no seen, hence no photo and only a vague "recently" status.
 */
export const STRANGER: Person = { key: 'stranger', id: 550_180, first: 'Prize', last: 'Desk' };
/**
 * Just an id, because there is nothing left to describe: tellPersons makes the user record itself,
 * with the type for deleted users.
 */
export const DELETED = 550_181;
export const SERVICE = 777_000;

/** The portrait of a person, or the picture of a chat. */
export function chatPhotoOf(world: World, name: string, source: Extract<Source, { kind: 'portrait' | 'emblem' }>): td.chatPhotoInfo {
  // The width comes after the spread, so it replaces the one in the source. Whatever width a
  // caller passes, the files are 160 and 512 wide and the inline miniature 36. The width is also
  // in the file name, which keeps the two files apart.
  const file = (width: number) => fileFrom(world, 'profile_photos', `${name}_${width}.jpg`, { ...source, width });
  return make('chatPhotoInfo', {
    small: file(160),
    big: file(512),
    minithumbnail: make('minithumbnail', miniature({ ...source, width: 36 })),
  });
}

export function addPerson(world: World, person: Person, now: number, more: Part<'user'> = {}): td.user {
  const { id, first, last, username, seen, contact = false } = person;
  // Stays undefined for a person without a look, and then the profile photo is left out below.
  const photo = person.look && chatPhotoOf(world, person.key, { kind: 'portrait', look: person.look, seed: id % 100, width: 160 });
  // Zero has to be told apart from undefined, so a plain truth test would not do here. For Ned 0.2
  // × 3600 gives 720, so he was online at now - 720. Rounding keeps the time in whole seconds.
  // Someone online stays so for a day after now.
  const status =
    seen === undefined
      ? make('userStatusRecently')
      : seen === 0
        ? make('userStatusOnline', { expires: now + 86_400 })
        : make('userStatusOffline', { was_online: now - Math.round(seen) });
  // For Mira, id 550101, the phone number ends in 101 and the accent colour is 550101 % 7 = 6. The
  // demo user isn't his own contact but still gets a number. Fields in more come last and win over
  // all of these.
  const user = make('user', {
    id,
    first_name: first,
    last_name: last,
    phone_number: contact || id === MARCUS.id ? `447700900${String(id).slice(-3)}` : '',
    status,
    accent_color_id: id % 7,
    is_contact: contact,
    is_mutual_contact: contact,
    have_access: true,
    type: make('userTypeRegular'),
    ...(username && { usernames: make('usernames', { active_usernames: [username], editable_username: username }) }),
    ...(photo && {
      profile_photo: make('profilePhoto', {
        id: String(id),
        small: photo.small,
        big: photo.big,
        ...(photo.minithumbnail && { minithumbnail: photo.minithumbnail }),
      }),
    }),
    ...more,
  });
  // A second call with the same id replaces the earlier record.
  world.users.set(id, user);
  return user;
}

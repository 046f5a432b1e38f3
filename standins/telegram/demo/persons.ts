/*
 * Creates the demo user's private chats, secret chats and one old basic group, and puts messages
 * in them. Most go through the local helper person, which opens the chat, adds invented history if
 * asked, and then plays a script from talk. Chats in rarer states are put together by hand below.
 * The people must already be in world.users, because one of their records is changed here.
 */
import { createHash } from 'node:crypto';
import { make } from '../records';
import { type Chat, type World, text } from '../world';
import { addBasicGroup, addPrivate, addSecret } from './chats';
import { DELETED, FRIENDS, MARCUS, STRANGER, addPerson } from './people';
import { tellPast } from './past';
import { idOf, tell } from './script';
import * as talk from './talk';

/**
 * Gives the same hash for the same words on each run. The 36 bytes become 48 base64 characters,
 * with no padding.
 */
const keyHash = (words: string) => createHash('sha512').update(words).digest().subarray(0, 36).toString('base64');

/** Chats with people, in every state that such a chat can be in. */
export function tellPersons(world: World, now: number): void {
  const me = MARCUS.id;
  const person = (key: string, script: string, past?: { bank: 'home' | 'walks' | 'ukrainian'; count: number }): Chat => {
    const chat = addPrivate(world, idOf(key));
    // The invented history goes in before the script, so that the messages stay oldest first. It
    // ends 20 days ago to leave room for the scripted ones.
    if (past) tellPast(world, chat, now, { ...past, people: [me, chat.record.id], from: 300, to: 20 });
    tell(world, { chat, now }, script);
    return chat;
  };
  person('mira', talk.MIRA, { bank: 'home', count: 900 }).pins['main'] = 2;
  const taras = person('taras', talk.TARAS, { bank: 'ukrainian', count: 160 });
  taras.record.draft_message = make('draftMessage', {
    date: now - 1500,
    content: make('draftMessageContentText', { text: text('Я теж п’ю. Тобто чай. Тобто') }),
  });
  // The chat of the demo user with himself.
  person('marcus', talk.SAVED).pins['main'] = 1;
  person('switchboard', talk.SWITCHBOARD);
  person('gwen', talk.GWEN, { bank: 'walks', count: 120 });
  person('hanna', talk.HANNA);
  person('priya', talk.PRIYA);
  person('luca', talk.LUCA);
  // People without a bio get no entry.
  for (const { id, bio } of [MARCUS, ...FRIENDS]) if (bio) world.userInfo.set(id, { bio: text(bio) });

  const hill = world.customEmoji.find(({ emoji }) => emoji === '⛰️')!;
  world.users.get(idOf('mira'))!.emoji_status = make('emojiStatus', {
    type: make('emojiStatusTypeCustomEmoji', { custom_emoji_id: hill.id }),
  });

  const secret = addSecret(
    world,
    { id: 1, user_id: idOf('mira'), state: make('secretChatStateReady'), key_hash: keyHash('Mira and Marcus') },
    { message_auto_delete_time: 604_800 },
  );
  // The last message of the script becomes the one that destroys itself, so a view-once line must
  // stay at the end of talk.SECRET. The check of the type lets is_secret be set only on a photo.
  const once = tell(world, { chat: secret, now }, talk.SECRET).at(-1)!;
  if (once.content['@type'] === 'messagePhoto') once.content.is_secret = true;
  Object.assign(once, { self_destruct_type: make('messageSelfDestructTypeTimer', { self_destruct_time: 10 }), can_be_saved: false });
  // Secret chats have ids of their own, apart from the user's: 1 is the ready one above, 2 waits
  // for the other side and 3 is closed.
  for (const [id, user_id, state] of [
    [2, idOf('hanna'), make('secretChatStatePending')],
    [3, idOf('ned'), make('secretChatStateClosed')],
  ] as const) {
    const chat = addSecret(world, { id, user_id, state, key_hash: keyHash(String(id)) });
    tell(
      world,
      { chat, now },
      id === 2 ? '@ 26h\nmarcus: Таємний рецепт борщу?' : '@ 200d 20:00\nned: Burn after reading\nmarcus: It is a shopping list, Ned',
    );
  }

  world.users.set(DELETED, make('user', { id: DELETED, type: make('userTypeDeleted'), status: make('userStatusEmpty') }));
  const gone = addPrivate(world, DELETED);
  // TDLib keeps server message ids in the bits above the lowest 20. Multiplying is needed because
  // a shift with << would overflow 32 bits: 300001 × 2 ** 20 is 314573848576. The messages lie 400
  // days back, one minute apart.
  const old = (id: number, words: string) => ({
    id: (300_000 + id) * 2 ** 20,
    chat_id: DELETED,
    date: now - 400 * 86_400 + id * 60,
    content: make('messageText', { text: text(words) }),
  });
  gone.messages.push(
    { ...old(0, 'Is the ladder still for sale?'), sender_id: make('messageSenderUser', { user_id: DELETED }) },
    { ...old(1, 'It is! Hello?'), sender_id: make('messageSenderUser', { user_id: me }), is_outgoing: true },
  );
  addPerson(world, STRANGER, now);
  // The block list is set on the chat; the user record of the stranger shows nothing of it.
  const blocked = addPrivate(world, STRANGER.id, { block_list: make('blockListMain') });
  blocked.messages.push({
    id: 300_000 * 2 ** 20,
    chat_id: STRANGER.id,
    sender_id: make('messageSenderUser', { user_id: STRANGER.id }),
    date: now - 33 * 86_400,
    content: make('messageText', { text: text('CONGRATULATION!! You win a boat. Only pay the postage for the boat.') }),
  });

  const flat = addBasicGroup(world, { id: 410_003, member_count: 2 }, 'Old flat hunt');
  tell(world, { chat: flat, now }, talk.FLAT_HUNT);
  flat.home = 'archive';
}

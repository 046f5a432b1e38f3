/*
 * Adds the demo's groups and channels to the world, then two folders that refer to them. The
 * builders create a chat first, fill it with background and scripted messages next, and only then
 * set read marks, mentions and pins, because those steps look at messages that must already be
 * there. Several of them change message objects returned by `tell`, so they depend on these being
 * the ones the chat holds. The folders come last, since they find their chats by title.
 */
import { createRandom } from '../../site/demo/random';
import { photoContent, textContent } from '../contents';
import { make } from '../records';
import { type Chat, type World, fromChat, fromUser, nextMessageId } from '../world';
import { groupCommands } from './bots';
import { addBasicGroup, addSupergroup, muted, readUpTo, sortByDate, username, type Picture } from './chats';
import { tellEverything } from './everything';
import { MARCUS } from './people';
import { tellPast } from './past';
import { canalWalk, everyBlock } from './rich';
import { idOf, reactionsOf, tell } from './script';
import * as talk from './talk';

const DAY = 86_400;
const emblem = (scene: Extract<Picture, { kind: 'emblem' }>['scene'], seed: number): Picture => ({
  kind: 'emblem',
  scene,
  seed,
  width: 160,
});
/**
 * Keeps the order of the keys, which callers rely on when they pick a member by position.
 */
const people = (...keys: string[]) => keys.map(idOf);

function family(world: World, now: number): void {
  const members = people('marcus', 'mira', 'june', 'walter', 'ned');
  const chat = addBasicGroup(world, { id: 410_001, member_count: 8 }, 'Reeds and roots', emblem('lunch', 2));
  tellPast(world, chat, now, { bank: 'home', people: members, count: 260, from: 320, to: 42 });
  tell(world, { chat, now }, talk.FAMILY);
  const bots = groupCommands();
  // Position 2 in `members` is June. She is the creator both in `creator_user_id` and in the list
  // of statuses, so reordering the names would move ownership to somebody else. The bots are
  // appended after the people and so don't shift that position.
  chat.info = {
    basicGroup: {
      description: 'Sundays at one. Slippers.',
      creator_user_id: members[2]!,
      members: [...members, ...bots.map(({ bot_user_id }) => bot_user_id)].map((user_id, at) =>
        make('chatMember', { member_id: fromUser(user_id), status: make(at === 2 ? 'chatMemberStatusCreator' : 'chatMemberStatusMember') }),
      ),
      bot_commands: bots,
    },
  };
}

function walkers(world: World, now: number): void {
  const chat = addSupergroup(
    world,
    { id: 1_410_002, member_count: 214, usernames: username('hillwalkers_leeds') },
    'Hill walkers',
    emblem('hills', 4),
    {
      notification_settings: muted,
    },
  );
  const members = people('marcus', 'gwen', 'idris', 'farah', 'callum', 'ned', 'desmond', 'luca', 'hanna');
  tellPast(world, chat, now, { bank: 'walks', people: members, count: 4970, from: 900, to: 4 });
  const told = tell(world, { chat, now }, talk.WALKERS);
  // Only the scripted messages are searched, so a mention in the background chatter stays
  // unmarked. The counter below is taken from the same flags, which keeps the badge equal to the
  // number of marked messages.
  for (const message of told)
    if (message.content['@type'] === 'messageText' && message.content.text.text.includes(`@${MARCUS.username}`))
      message.contains_unread_mention = true;
  chat.record.unread_mention_count = told.filter(({ contains_unread_mention }) => contains_unread_mention).length;
  chat.info = {
    supergroup: { description: 'Slow up, slower down. Everybody waits for the last one, and the last one gets the first biscuit.' },
  };
}

const GENERAL = 1;
const TOPIC_COUNT = 120;

function allotments(world: World, now: number): void {
  const chat = addSupergroup(world, { id: 1_410_004, member_count: 96, is_forum: true }, 'Allotments', emblem('paint', 6), {
    view_as_topics: true,
  });
  const random = createRandom(120);
  const members = people('marcus', 'roz', 'desmond', 'farah', 'june');
  // Makes a topic with its read state beside it, all read and unpinned at first. The creator
  // follows from the id: topic 7 gives 7 % 5 = 2, which is Desmond.
  const topic = (id: number, name: string, color: number, age: number) => {
    const info = make('forumTopicInfo', {
      chat_id: chat.record.id,
      forum_topic_id: id,
      name,
      icon: make('forumTopicIcon', { color }),
      creation_date: now - age * DAY,
      creator_id: fromUser(members[id % members.length]!),
      is_general: id === GENERAL,
    });
    return { info, is_pinned: false, unread_count: 0, unread_mention_count: 0, last_read: 0, muted: false };
  };
  chat.topics = [topic(GENERAL, 'General', 0x6fb9f0, 500)];
  tellPast(world, chat, now, { bank: 'plots', people: members, count: 90, from: 400, to: 8 });
  // General already counts as one of the 120, so this runs 119 times and gives ids 2 to 120.
  for (let at = 0; at < TOPIC_COUNT - 1; at++) {
    // Once the written topics run out, names continue as Plot 1, Plot 2 and so on, and the colours
    // start again from the first topic.
    const [name, colour] = talk.TOPICS[at] ?? [`Plot ${at - talk.TOPICS.length + 1}`, talk.TOPICS[at % talk.TOPICS.length]![1]];
    const made = topic(at + 2, name, colour, 380 - at);
    const topic_id = make('messageTopicForum', { forum_topic_id: made.info.forum_topic_id });
    // Written topics are the recent ones, in their listed order: the third gets 2.3. The filler
    // plots fall between 10 and 370, and get 4 messages each where a written topic gets 40.
    const age = at < talk.TOPICS.length ? at + 0.3 : random.between(10, 370);
    tellPast(
      world,
      chat,
      now,
      { bank: 'plots', people: members, count: at < talk.TOPICS.length ? 40 : 4, from: age + 20, to: age, more: { topic_id } },
      at,
    );
    chat.topics.push(made);
  }
  tell(world, { chat, now }, talk.ALLOTMENTS);
  // The messages were added topic by topic, so they are out of date order. The steps below take
  // the last elements of the array as the newest and would be wrong without this sort.
  sortByDate(chat);
  readUpTo(chat);
  for (const one of chat.topics) one.last_read = chat.messages.at(-1)!.id;
  // Topics are picked by position, with General at 0, so this depends on the order of
  // `talk.TOPICS`. Reordering that list would pin, close or mute a different topic with no error.
  const [, slugs, tools, water, , openDay] = chat.topics;
  slugs!.is_pinned = true;
  tools!.info.is_closed = true;
  water!.muted = true;
  // The topic "Open day" has three unread messages.
  const waiting = chat.messages
    .filter(({ topic_id }) => topic_id?.['@type'] === 'messageTopicForum' && topic_id.forum_topic_id === openDay!.info.forum_topic_id)
    .slice(-4);
  // Of the last four messages the first is the last one read, which leaves exactly three unread.
  // This has to follow the loop that marks every topic as read, or it would be overwritten.
  Object.assign(openDay!, { unread_count: 3, last_read: waiting[0]!.id });
}

/** A channel with comments. They are in its discussion group, in the thread under a copy of each post. */
function leedsInPictures(world: World, now: number): void {
  // The group is made before the channel because the channel's info needs its id. The link back is
  // set once both exist.
  const group = addSupergroup(
    world,
    { id: 1_410_007, member_count: 340, has_linked_chat: true },
    'Leeds in pictures: talk',
    emblem('street', 9),
    { notification_settings: muted },
  );
  const channel = addSupergroup(
    world,
    { id: 1_410_006, is_channel: true, has_linked_chat: true, member_count: 5210, usernames: username('leeds_in_pictures') },
    'Leeds in pictures',
    emblem('harbour', 11),
  );
  channel.info = {
    supergroup: {
      description: 'One city, one picture a day, more or less.',
      linked_chat_id: group.record.id,
      can_have_sponsored_messages: true,
    },
  };
  group.info = { supergroup: { linked_chat_id: channel.record.id } };
  const long = (blocks: ReturnType<typeof canalWalk>, is_full: boolean, days: number) =>
    channel.messages.push({
      id: nextMessageId(channel),
      chat_id: channel.record.id,
      sender_id: fromChat(channel.record.id),
      is_channel_post: true,
      date: now - days * DAY,
      interaction_info: make('messageInteractionInfo', {
        view_count: 3120,
        forward_count: 41,
        reactions: reactionsOf([['❤️', people('mira', 'farah', 'hanna')]], world.me),
      }),
      content: make('messageRichMessage', { message: make('richMessage', { blocks, is_full }) }),
    });
  // One picture every two days, from 92 days ago down to 34. The two long posts follow at 30 and
  // 28 days, so the channel stays oldest first. Every third picture is captioned: `Day 271`, then
  // `Day 274`.
  for (let at = 0; at < 30; at++)
    channel.messages.push({
      id: nextMessageId(channel),
      chat_id: channel.record.id,
      sender_id: fromChat(channel.record.id),
      is_channel_post: true,
      date: now - (92 - at * 2) * DAY,
      interaction_info: make('messageInteractionInfo', { view_count: 1800 + at * 31 }),
      content: photoContent(
        world,
        (['street', 'harbour', 'mill', 'hills', 'stairs'] as const)[at % 5]!,
        100 + at,
        at % 3 === 0 ? `Day ${at + 271}` : '',
      ),
    });
  long(everyBlock(world), true, 30);
  long(canalWalk(world), false, 28);
  const posts = tell(world, { chat: channel, now, asChat: true }, talk.LEEDS);
  // The last scripted post must already have reactions, and the world at least one custom emoji,
  // or the assertions below fail at run time.
  const [sun] = world.customEmoji;
  // Adds less common reactions: a custom emoji and a paid one.
  posts
    .at(-1)!
    .interaction_info!.reactions!.reactions.push(
      make('messageReaction', { type: make('reactionTypeCustomEmoji', { custom_emoji_id: sun!.id }), total_count: 2 }),
      make('messageReaction', { type: make('reactionTypePaid'), total_count: 12 }),
    );
  // Parts of an album are passed over, so that a thread belongs to a single post. As many of the
  // newest posts are taken as there are lists of comments.
  const commented = posts.filter(({ media_album_id }) => !media_album_id).slice(-talk.COMMENTS.length);
  for (const [at, post] of commented.entries()) {
    const copy = {
      ...post,
      id: nextMessageId(group),
      chat_id: group.record.id,
      sender_id: fromChat(channel.record.id),
      is_channel_post: false,
    };
    // Leaves the channel's views and reactions behind, so the copy in the group doesn't show them
    // as its own.
    const { interaction_info: _, ...root } = copy;
    group.messages.push({
      ...root,
      forward_info: make('messageForwardInfo', {
        date: post.date,
        origin: make('messageOriginChannel', { chat_id: channel.record.id, message_id: post.id }),
        source: make('forwardSource', { chat_id: channel.record.id, message_id: post.id, date: post.date }),
      }),
    });
    // The lists of comments run from the newest post to the oldest, while `commented` runs the
    // other way. With three posts, the first one takes list 2 and the last takes list 0.
    const comments = talk.COMMENTS[commented.length - 1 - at]!;
    // Comments are seven minutes apart but never later than a minute before `now`. Under a post
    // ten minutes old, the first is three minutes old and the second, which would fall in the
    // future, is held at one minute. The thread is keyed by the id of the copy in the group, not
    // by that of the channel's post.
    for (const [place, [from, words]] of comments.entries())
      group.messages.push({
        id: nextMessageId(group),
        chat_id: group.record.id,
        sender_id: fromUser(idOf(from)),
        ...(from === 'marcus' && { is_outgoing: true }),
        date: Math.min(post.date + (place + 1) * 420, now - 60),
        topic_id: make('messageTopicThread', { message_thread_id: copy.id }),
        content: textContent(words),
      });
    const last = group.messages.at(-1)!.id;
    const reply_info = make('messageReplyInfo', {
      reply_count: comments.length,
      recent_replier_ids: comments.slice(-3).map(([from]) => fromUser(idOf(from))),
      last_message_id: last,
      last_read_inbox_message_id: last,
    });
    // Spreads the existing info first, so the post keeps its views and reactions and gains only
    // the summary of replies.
    post.interaction_info = make('messageInteractionInfo', { ...post.interaction_info, reply_info });
  }
  readUpTo(group);
}

function everything(world: World, now: number): Chat {
  const status = make('chatMemberStatusCreator', { is_member: true });
  const chat = addSupergroup(world, { id: 1_410_005, is_channel: true, member_count: 1, status }, 'One of everything', emblem('paint', 3));
  tellEverything(world, chat, now);
  readUpTo(chat);
  return chat;
}

/** A group that the user can read before joining. */
function chessClub(world: World, now: number): void {
  const chat = addSupergroup(
    world,
    { id: 1_410_008, member_count: 58, usernames: username('headingley_chess'), status: make('chatMemberStatusLeft') },
    'Chess club',
    emblem('books', 7),
  );
  tellPast(world, chat, now, { bank: 'chess', people: people('walter', 'priya', 'desmond'), count: 45, from: 200, to: 33 });
  tell(world, { chat, now }, talk.CHESS);
  chat.home = null;
  chat.info = { supergroup: { description: 'Wednesdays. The tea lady is undefeated.' } };
}

/** Groups and channels, and two folders for them. */
export function tellGroups(world: World, now: number): void {
  family(world, now);
  walkers(world, now);
  allotments(world, now);
  leedsInPictures(world, now);
  everything(world, now);
  chessClub(world, now);
  // Matches the exact title given by the builders above. If a title is changed there and not here,
  // nothing is found and reading `record` throws.
  const id = (title: string) => [...world.chats.values()].find(({ record }) => record.title === title)!.record.id;
  world.folders.push(
    { id: 2, name: 'Family', icon: 'Home', chats: [idOf('mira'), id('Reeds and roots')] },
    { id: 3, name: 'Outdoors', icon: 'Travel', chats: [id('Hill walkers'), id('Allotments'), idOf('gwen'), idOf('hanna')] },
  );
}

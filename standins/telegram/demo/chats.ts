import type * as td from '../../../mobile/src/tg-core/td';
import type { Source } from '../media';
import { make, type Part } from '../records';
import { FIRST_MESSAGE, SERVER_ID_STEP, type Chat, type World } from '../world';
import { chatPhotoOf } from './people';

/** What plain members may do. */
export const MEMBER = make('chatPermissions', {
  can_send_basic_messages: true,
  can_send_audios: true,
  can_send_documents: true,
  can_send_photos: true,
  can_send_videos: true,
  can_send_video_notes: true,
  can_send_voice_notes: true,
  can_send_polls: true,
  can_send_other_messages: true,
  can_add_link_previews: true,
  can_react_to_messages: true,
  can_invite_users: true,
});
const defaults = make('chatNotificationSettings', {
  use_default_mute_for: true,
  use_default_sound: true,
  use_default_show_preview: true,
  show_preview: true,
  use_default_mute_stories: true,
  use_default_story_sound: true,
  use_default_show_story_poster: true,
  use_default_disable_pinned_message_notifications: true,
  use_default_disable_mention_notifications: true,
});
const FOR_EVER = 2 ** 31 - 1;
export const muted = make('chatNotificationSettings', { ...defaults, use_default_mute_for: false, mute_for: FOR_EVER });

export type Picture = Extract<Source, { kind: 'portrait' | 'emblem' }>;

function addChat(world: World, type: td.ChatType, record: Part<'chat'> & { id: number; title: string }): Chat {
  const chat: Chat = {
    record: make('chat', {
      type,
      accent_color_id: Math.abs(record.id) % 7,
      permissions: MEMBER,
      notification_settings: defaults,
      available_reactions: make('chatAvailableReactionsAll', { max_reaction_count: 11 }),
      can_be_deleted_only_for_self: true,
      ...record,
    }),
    messages: [],
    scheduled: [],
    home: 'main',
    pins: {},
  };
  world.chats.set(record.id, chat);
  return chat;
}

const nameOf = ({ first_name, last_name }: td.user) => [first_name, last_name].filter(Boolean).join(' ');

/** Adds the chat with a person or a bot. Its id is the user's id. */
export function addPrivate(world: World, user_id: number, more: Part<'chat'> = {}): Chat {
  const user = world.users.get(user_id)!;
  const { profile_photo: photo } = user;
  return addChat(world, make('chatTypePrivate', { user_id }), {
    id: user_id,
    title: nameOf(user),
    ...(photo && {
      photo: make('chatPhotoInfo', {
        small: photo.small,
        big: photo.big,
        ...(photo.minithumbnail && { minithumbnail: photo.minithumbnail }),
      }),
    }),
    ...more,
  });
}

const SECRET = -2_000_000_000_000;
const SUPERGROUP = -1_000_000_000_000;
export const supergroupChatId = (id: number): number => SUPERGROUP - id;
export const secretChatId = (id: number): number => SECRET + id;

export function addSecret(world: World, secret: Part<'secretChat'> & { id: number; user_id: number }, more: Part<'chat'> = {}): Chat {
  world.secretChats.set(secret.id, make('secretChat', { is_outbound: true, layer: 144, ...secret }));
  const { title, photo } = addablePrivate(world, secret.user_id);
  const type = make('chatTypeSecret', { secret_chat_id: secret.id, user_id: secret.user_id });
  return addChat(world, type, {
    id: secretChatId(secret.id),
    title,
    ...(photo && { photo }),
    // Secret chats have no reactions.
    available_reactions: make('chatAvailableReactionsSome'),
    ...more,
  });
}
/** The private chat with a person. If there is none, it isn't added to the account. */
function addablePrivate(world: World, user_id: number): td.chat {
  const known = world.chats.get(user_id);
  if (known) return known.record;
  const { record } = addPrivate(world, user_id);
  world.chats.delete(user_id);
  return record;
}

export function addBasicGroup(
  world: World,
  group: Part<'basicGroup'> & { id: number },
  title: string,
  picture?: Picture,
  more: Part<'chat'> = {},
): Chat {
  world.basicGroups.set(group.id, make('basicGroup', { is_active: true, status: make('chatMemberStatusMember'), ...group }));
  return addChat(world, make('chatTypeBasicGroup', { basic_group_id: group.id }), {
    id: -group.id,
    title,
    ...(picture && { photo: chatPhotoOf(world, `group_${group.id}`, picture) }),
    ...more,
  });
}

export function addSupergroup(
  world: World,
  group: Part<'supergroup'> & { id: number },
  title: string,
  picture?: Picture,
  more: Part<'chat'> = {},
): Chat {
  world.supergroups.set(group.id, make('supergroup', { status: make('chatMemberStatusMember'), ...group }));
  const type = make('chatTypeSupergroup', { supergroup_id: group.id, is_channel: group.is_channel ?? false });
  return addChat(world, type, {
    id: supergroupChatId(group.id),
    title,
    ...(picture && { photo: chatPhotoOf(world, `supergroup_${group.id}`, picture) }),
    ...(group.is_channel && { permissions: make('chatPermissions') }),
    ...more,
  });
}

export const username = (name: string): td.usernames => make('usernames', { active_usernames: [name], editable_username: name });

/** Sorts a chat's messages by date, and gives them new ids in this order. Needed after adding conversations that overlap in time. */
export function sortByDate(chat: Chat): void {
  const { messages } = chat;
  const ids = new Map<number, number>();
  messages.sort((one, other) => one.date - other.date);
  for (const [at, message] of messages.entries()) {
    const id = (FIRST_MESSAGE + at) * SERVER_ID_STEP;
    ids.set(message.id, id);
    message.id = id;
  }
  for (const { reply_to } of messages)
    if (reply_to?.['@type'] === 'messageReplyToMessage') reply_to.message_id = ids.get(reply_to.message_id)!;
}

/** Marks all messages before `firstUnread` as read; without it, all messages. */
export function readUpTo(chat: Chat, firstUnread?: number): void {
  const { record, messages } = chat;
  const last = messages.at(-1)?.id ?? 0;
  const read = firstUnread === undefined ? last : (messages.findLast(({ id }) => id < firstUnread)?.id ?? 0);
  record.last_read_inbox_message_id = read;
  record.last_read_outbox_message_id = last;
  record.unread_count = messages.filter(({ id, is_outgoing }) => id > read && !is_outgoing).length;
  record.unread_mention_count = messages.filter(({ contains_unread_mention }) => contains_unread_mention).length;
}

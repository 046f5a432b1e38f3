import type * as td from '../../../mobile/src/tg-core/td';
import { announceChat, chatOf, positionsOf, tellPlaces, tellUnread } from '../chats';
import type { Client } from '../client';
import { addPrivate, supergroupChatId } from '../demo/chats';
import { make, ok } from '../records';
import { Refusal } from '../refusal';
import { SERVER_ID_STEP, type Chat, findMessage, wholeMessage } from '../world';
import type { Handlers } from './handler';
import { wholeChat } from './lists';

const HOST = /^(?:(?:https?:\/\/)?(?:www\.)?(?:t\.me|telegram\.me|telegram\.dog)\/)/i;

/** Splits a link into its path and its parameters. A `tg:` link gives the same parts as its `https://t.me/` form. */
function read(link: string): { parts: string[]; ask: URLSearchParams } | null {
  if (/^tg:/i.test(link)) {
    const [, name = '', query = ''] = /^tg:(?:\/\/)?(\w+)\??(.*)$/i.exec(link) ?? [];
    const ask = new URLSearchParams(query);
    const take = (key: string) => {
      const value = ask.get(key) ?? '';
      ask.delete(key);
      return value;
    };
    if (name === 'resolve') return { parts: [take('domain'), take('appname') || take('post')].filter(Boolean), ask };
    if (name === 'privatepost') return { parts: ['c', take('channel'), take('post')], ask };
    if (name === 'addstickers') return { parts: ['addstickers', take('set')], ask };
    if (name === 'join') return { parts: [`+${take('invite')}`], ask };
    return { parts: [], ask };
  }
  if (!HOST.test(link)) return null;
  const [path = '', query = ''] = link.replace(HOST, '').split('#')[0]!.split('?');
  return { parts: path.split('/').filter(Boolean), ask: new URLSearchParams(query) };
}

/** Returns the type of a Telegram link. TDLib does this without a sign-in, too. */
function linkType(link: string): td.InternalLinkType {
  const found = read(link);
  if (!found) throw new Refusal(404, 'Not Found');
  const { parts, ask } = found;
  const [name = '', second = ''] = parts;
  if (name === 'addstickers') return make('internalLinkTypeStickerSet', { sticker_set_name: second });
  if (name.startsWith('+') || name === 'joinchat') return make('internalLinkTypeChatInvite', { invite_link: link });
  if (name === 'c' || /^\d+$/.test(second)) return make('internalLinkTypeMessage', { url: link });
  if (!/^\w{3,32}$/.test(name)) return make('internalLinkTypeUnknownDeepLink', { link });
  if (second === 's') return make('internalLinkTypeStory', { story_poster_username: name, story_id: Number(parts[2]) });
  if (second)
    return make('internalLinkTypeWebApp', { bot_username: name, web_app_short_name: second, start_parameter: ask.get('startapp') ?? '' });
  if (ask.has('startapp')) return make('internalLinkTypeMainWebApp', { bot_username: name, start_parameter: ask.get('startapp')! });
  if (ask.has('start')) return make('internalLinkTypeBotStart', { bot_username: name, start_parameter: ask.get('start')! });
  return make('internalLinkTypePublicChat', { chat_username: name, draft_text: ask.get('text') ?? '' });
}

/** Finds a chat by its public name. The chat with a person or bot is created if it is missing. */
export function publicChat({ world }: Client, username: string): Chat | undefined {
  const isNamed = ({ usernames }: { usernames?: td.usernames }) =>
    usernames?.active_usernames.some((one) => one.toLowerCase() === username.toLowerCase().replace(/^@/, ''));
  const user = [...world.users.values()].find(isNamed);
  if (user) return world.chats.get(user.id) ?? addPrivate(world, user.id);
  const group = [...world.supergroups.values()].find(isNamed);
  return group && world.chats.get(supergroupChatId(group.id));
}

function setMember(client: Client, chat: Chat, isMember: boolean): void {
  const { type } = chat.record;
  const before = positionsOf(client.world, chat);
  chat.home = isMember ? 'main' : null;
  if (type['@type'] === 'chatTypeSupergroup') {
    const supergroup = client.world.supergroups.get(type.supergroup_id)!;
    supergroup.status = make(isMember ? 'chatMemberStatusMember' : 'chatMemberStatusLeft');
    supergroup.member_count += isMember ? 1 : -1;
    client.emit('updateSupergroup', { supergroup });
  }
  if (type['@type'] === 'chatTypeBasicGroup') {
    const basic_group = client.world.basicGroups.get(type.basic_group_id)!;
    basic_group.status = make(isMember ? 'chatMemberStatusMember' : 'chatMemberStatusLeft');
    client.emit('updateBasicGroup', { basic_group });
  }
  tellPlaces(client, chat, before);
  tellUnread(client);
}

export const linkHandlers: Handlers = {
  getInternalLinkType: (_, { link = '' }) => linkType(link),

  getMessageLinkInfo(client, { url = '' }) {
    const [name = '', ...rest] = read(url)?.parts ?? [];
    const isPrivate = name === 'c';
    const chat = isPrivate ? client.world.chats.get(supergroupChatId(Number(rest[0]))) : publicChat(client, name);
    const message = findMessage(chat, Number(rest.at(-1)) * SERVER_ID_STEP);
    if (chat) announceChat(client, chat.record.id);
    // A link to a forum has the topic's id before the message's id, or only the topic's.
    const topic = chat?.topics?.find(({ info }) => info.forum_topic_id === Number(rest[isPrivate ? 1 : 0]));
    const topic_id = topic ? make('messageTopicForum', { forum_topic_id: topic.info.forum_topic_id }) : message?.topic_id;
    return make('messageLinkInfo', {
      is_public: !isPrivate,
      chat_id: chat?.record.id ?? 0,
      ...(topic_id && { topic_id }),
      ...(message && { message: wholeMessage(message) }),
    });
  },

  searchPublicChat(client, { username = '' }) {
    const chat = publicChat(client, username);
    if (!chat) throw new Refusal(400, 'USERNAME_NOT_OCCUPIED');
    announceChat(client, chat.record.id);
    return wholeChat(client.world, chat);
  },

  joinChat(client, { chat_id }) {
    const chat = chatOf(client, chat_id);
    const { type } = chat.record;
    if (type['@type'] === 'chatTypeSupergroup' && client.world.supergroups.get(type.supergroup_id)!.join_by_request)
      return make('chatJoinResultRequestSent');
    setMember(client, chat, true);
    return make('chatJoinResultSuccess', { chat_id: chat.record.id });
  },
  leaveChat(client, { chat_id }) {
    setMember(client, chatOf(client, chat_id), false);
    return ok;
  },
};

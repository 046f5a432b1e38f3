import type { TgAccount } from './account';
import type * as td from './td';
import type { TdClient } from './td-client';
import { TdError } from './td-error';

/** "join" for a public chat that the user isn't a member of. */
export type WriteAccess = 'write' | 'join' | 'read_only';

type Stores = Pick<TgAccount, 'core' | 'chats'>;

interface Membership {
  status: td.ChatMemberStatus | undefined;
  channel: boolean;
  public: boolean;
  active: boolean;
}

/** A user who comments without joining has the permissions of an ordinary member. */
const GUEST: td.chatMemberStatusMember = { '@type': 'chatMemberStatusMember', member_until_date: 0 };

function membershipOf({ core }: Stores, { type }: td.chat, inThread = false): Membership {
  if (type['@type'] === 'chatTypeSupergroup') {
    const group = core.supergroups.get(type.supergroup_id);
    const names = group?.usernames?.active_usernames ?? [];
    // Most groups let everybody comment, even without joining.
    const guest = inThread && group?.status['@type'] === 'chatMemberStatusLeft' && !group.join_to_send_messages;
    const status = guest ? GUEST : group?.status;
    return { status, channel: type.is_channel, public: names.length > 0, active: true };
  }
  if (type['@type'] === 'chatTypeBasicGroup') {
    const group = core.basicGroups.get(type.basic_group_id);
    return { status: group?.status, channel: false, public: false, active: group?.is_active ?? false };
  }
  return { status: undefined, channel: false, public: false, active: false };
}

/** Returns what the user may do in a chat, from the data that is already loaded. */
export function writeAccess(
  account: Stores,
  chatId: number,
  topic?: Pick<td.forumTopicInfo, 'is_closed'> | null,
  inThread = false,
): WriteAccess {
  const chat = account.chats.chats.get(chatId);
  if (!chat) return 'read_only';
  const { type } = chat;
  const may = (allowed: boolean | undefined): WriteAccess => (allowed ? 'write' : 'read_only');
  if (type['@type'] === 'chatTypePrivate') {
    const deleted = account.core.users.get(type.user_id)?.type['@type'] === 'userTypeDeleted';
    return may(!chat.block_list && !deleted);
  }
  if (type['@type'] === 'chatTypeSecret')
    return may(account.core.secretChats.get(type.secret_chat_id)?.state['@type'] === 'secretChatStateReady');

  const { status, channel, public: isPublic, active } = membershipOf(account, chat, inThread);
  const outside: WriteAccess = isPublic ? 'join' : 'read_only';
  if (!active || !status) return 'read_only';
  const rules = status['@type'] === 'chatMemberStatusCreator' || status['@type'] === 'chatMemberStatusAdministrator';
  if (topic?.is_closed && !rules) return 'read_only';
  switch (status['@type']) {
    case 'chatMemberStatusCreator':
      return status.is_member ? 'write' : outside;
    case 'chatMemberStatusAdministrator':
      return may(!channel || status.rights.can_post_messages);
    case 'chatMemberStatusRestricted':
      return status.is_member ? may(!channel && status.permissions.can_send_basic_messages) : outside;
    case 'chatMemberStatusMember':
      return may(!channel && chat.permissions.can_send_basic_messages);
    case 'chatMemberStatusLeft':
      return outside;
    default:
      return 'read_only';
  }
}

/** Whether the user may pin messages in a chat. Used while a message's own properties aren't loaded. */
export function canPin(account: Stores, chatId: number): boolean {
  const chat = account.chats.chats.get(chatId);
  if (!chat) return false;
  if (chat.type['@type'] === 'chatTypePrivate') return true;
  const { status } = membershipOf(account, chat);
  if (status?.['@type'] === 'chatMemberStatusCreator') return true;
  if (status?.['@type'] === 'chatMemberStatusAdministrator') return status.rights.can_pin_messages;
  return status?.['@type'] === 'chatMemberStatusMember' && chat.permissions.can_pin_messages;
}

/** Secret chats have no reactions, and a group may have turned them off. */
export function canReact({ chats }: Pick<Stores, 'chats'>, chatId: number): boolean {
  const allowed = chats.chats.get(chatId)?.available_reactions;
  return allowed?.['@type'] !== 'chatAvailableReactionsSome' || allowed.reactions.length > 0;
}

/** A message, or the messages of one album. */
export type TgEntry = td.message | readonly td.message[];

const isAlbum = (entry: TgEntry): entry is readonly td.message[] => Array.isArray(entry);
export const entryMessages = (entry: TgEntry): readonly td.message[] => (isAlbum(entry) ? entry : [entry]);
export const firstMessage = (entry: TgEntry): td.message => (isAlbum(entry) ? entry[0]! : entry);

/** Groups adjacent messages of the same album into one entry. */
export function groupTgAlbums(messages: readonly td.message[]): TgEntry[] {
  const entries: TgEntry[] = [];
  for (const message of messages) {
    const last = entries.at(-1);
    const album = message.media_album_id;
    if (last && album && album !== '0' && firstMessage(last).media_album_id === album)
      entries[entries.length - 1] = [...entryMessages(last), message];
    else entries.push(message);
  }
  return entries;
}

interface Destination {
  chatId: number;
  topic?: td.MessageTopic | undefined;
}

export async function forwardInsideTelegram(
  client: TdClient,
  from: { chatId: number; ids: readonly number[] },
  { chatId, topic }: Destination,
  sendCopy = false,
): Promise<void> {
  const { messages } = await client.invoke({
    '@type': 'forwardMessages',
    chat_id: chatId,
    ...(topic && { topic_id: topic }),
    from_chat_id: from.chatId,
    message_ids: from.ids.toSorted((a, b) => a - b),
    options: { '@type': 'messageSendOptions' },
    send_copy: sendCopy,
    remove_caption: false,
  });
  // TDLib doesn't report an error for a message that it can't forward, but returns null in its place.
  if (!messages?.every(Boolean)) throw new TdError(400, 'MESSAGE_NOT_FORWARDED', 'forwardMessages');
}

/** Whether the user may send stickers and GIFs in the chat. */
export function canSendOther(account: Stores, chatId: number, inThread = false): boolean {
  const chat = account.chats.chats.get(chatId);
  if (!chat) return false;
  if (chat.type['@type'] !== 'chatTypeSupergroup' && chat.type['@type'] !== 'chatTypeBasicGroup') return true;
  const { status, channel } = membershipOf(account, chat, inThread);
  switch (status?.['@type']) {
    case 'chatMemberStatusCreator':
      return true;
    case 'chatMemberStatusAdministrator':
      return !channel || status.rights.can_post_messages;
    case 'chatMemberStatusRestricted':
      return status.permissions.can_send_other_messages;
    case 'chatMemberStatusMember':
      return chat.permissions.can_send_other_messages;
    default:
      return false;
  }
}

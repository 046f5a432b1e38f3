import type { ApiCall } from './http';
import { Refusal } from './refusals';
import type { Site } from './site';
import type { Conversation, Id, Membership, Message, Place, Seconds, Topic, User } from './state';

/** A chat together with one of its members. */
export interface ChatAccess {
  chat: Conversation;
  me: Membership;
  user: User;
}

/** Finds the chat named in the path. For anybody but its members it doesn't exist. */
export function chatOf(site: Site, call: ApiCall<{ id: string }>): ChatAccess {
  return accessTo(site, call.params.id, call.user);
}

export function accessTo(site: Site, id: Id, user: User): ChatAccess {
  const chat = site.state.conversations.get(id);
  const me = chat?.members.get(user.id);
  if (!chat || !me) throw new Refusal('not_found');
  return { chat, me, user };
}

export const manages = ({ chat, me }: Pick<ChatAccess, 'chat' | 'me'>) => chat.type === 'group' && me.role !== 'member';

/** Throws unless the user may manage the chat. In a direct chat both people may, in a group only owner and admins. */
export function mustManage(access: ChatAccess): void {
  if (access.chat.type === 'group' && !manages(access)) throw new Refusal('forbidden');
}

/** The index of the first message with an id of at least this one. */
export function indexFrom(messages: readonly Message[], id: Id): number {
  let low = 0;
  let high = messages.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if ((messages[middle]?.id ?? '') < id) low = middle + 1;
    else high = middle;
  }
  return low;
}

export const isLive = (message: Message, now: Seconds) => message.expires_at === null || message.expires_at > now;

/** Whether the site still returns this message to this member. */
export const isServed = (message: Message, { me, user }: Pick<ChatAccess, 'me' | 'user'>, now: Seconds) =>
  isLive(message, now) &&
  (me.cleared_to === null || message.id > me.cleared_to) &&
  // A secret's message is created before its first copy is sent. Until then only its author sees it.
  (message.copies?.length !== 0 || message.sender_id === user.id);

export function findMessage(site: Site, access: ChatAccess, id: Id): Message | null {
  const { messages } = access.chat;
  const message = messages[indexFrom(messages, id)];
  return message?.id === id && isServed(message, access, site.now()) ? message : null;
}

/** Finds a message, deleted or not. */
export function messageOf(site: Site, access: ChatAccess, id: Id): Message {
  const message = findMessage(site, access, id);
  if (!message) throw new Refusal('not_found');
  return message;
}

/** Finds a message that isn't deleted. */
export function undeletedMessage(site: Site, access: ChatAccess, id: Id): Message {
  const message = messageOf(site, access, id);
  if (message.deleted) throw new Refusal('not_found');
  return message;
}

export const isFromSite = ({ kind }: Message) => kind === 'system' || kind === 'call';

export const placeOf = (message: Message): Place => message.topic_id ?? 'general';

export function topicOf(chat: Conversation, id: Id): Topic {
  const topic = chat.topics.get(id);
  if (!topic) throw new Refusal('not_found');
  return topic;
}

/** Erases a message's contents. The message itself stays in the list, so that every client learns of the deletion. */
export function emptyMessage(chat: Conversation, message: Message): { wasPinned: boolean } {
  const blank = { ciphertext: null, nonce: null, edited_at: null, reply_to: null, mentions: [], reactions: [] };
  Object.assign(message, blank, { poll: null, stream: null, copies: null, deleted: true });
  return { wasPinned: unpin(chat, message.id) };
}

export function unpin(chat: Conversation, id: Id): boolean {
  let found = false;
  for (const [place, pinned] of chat.pins) if (pinned === id) found = chat.pins.delete(place);
  return found;
}

/** Finds the direct chat of two people. With the same id twice, finds that user's saved messages. */
export function directChat(site: Site, one: number, other: number): Conversation | undefined {
  for (const chat of site.state.conversations.values())
    if (chat.type === 'direct' && chat.members.has(one) && chat.members.has(other) && chat.saved === (one === other)) return chat;
  return undefined;
}

/** Finds a user by login or e-mail address, ignoring case. */
export function userByLogin(site: Site, given: string): User | undefined {
  const name = given.toLowerCase();
  return [...site.state.users.values()].find(({ login, email }) => login.toLowerCase() === name || email.toLowerCase() === name);
}

export const isActive = (user: User) => user.activated && !user.disabled && !user.closed;

/** Finds an active user who has a public key, so that a chat key can be encrypted for them. */
export function recipientWithKey(site: Site, id: number): User {
  const user = site.state.users.get(id);
  if (!user || !isActive(user) || !user.key) throw new Refusal('invalid_recipient');
  return user;
}

/** Notifies all chats of a user that the user's data, key or picture has changed. */
export function announcePerson(site: Site, user: number): void {
  for (const chat of site.state.conversations.values()) if (chat.members.has(user)) site.announce(chat, 'members', null, user);
}

export const lastId = (chat: Conversation): Id | null => chat.messages.at(-1)?.id ?? null;

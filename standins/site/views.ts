import { findMessage, indexFrom, isActive, isLive, isServed, placeOf, type ChatAccess } from './chats';
import { cardOf, copiesOf } from './secrets';
import type { Site } from './site';
import type { Conversation, Id, Membership, Message, Place, User } from './state';
import type { ConversationDetail, ConversationRow, LastMessage, Member, MessageRow, SessionUser } from './wire';

export const TIMERS = [3600, 86_400, 604_800, 2_419_200];

export const sessionUser = ({ id, name, login, email, locale, show_online }: User): SessionUser => ({
  id,
  name,
  login,
  email,
  locale,
  show_online,
});

/** The avatar ids of all users, by user id. */
export const avatarsOf = (site: Site) => Object.fromEntries([...site.state.users.values()].map(({ id, avatar }) => [id, avatar]));

/** The chat's keys, each encrypted for this member. */
const keysOf = (me: Membership) => me.keys.map(({ epoch, sealed_key }) => ({ epoch, sealed_key }));

const isMissedCall = ({ system }: Message) => system !== null && ['missed', 'cancelled', 'busy'].includes(system.outcome);

const countsAsUnread = (message: Message, user: number) =>
  !message.deleted &&
  message.sender_id !== user &&
  message.thread_root_id === null &&
  message.kind !== 'system' &&
  (message.kind !== 'call' || isMissedCall(message));

export interface Unread {
  unread: number;
  unread_quiet: number;
  mentions: number;
}

/** Counts a member's unread messages in each topic. */
export function unreadByPlace(site: Site, access: ChatAccess): Map<Place, Unread> {
  const { chat, me, user } = access;
  const places = new Map<Place, Unread>();
  const marks = ['general', ...chat.topics.keys()].map((place) => me.read.get(place) ?? '');
  const oldest = marks.reduce((one, other) => (one < other ? one : other));
  const now = site.now();
  for (let at = chat.messages.length - 1; at >= 0; at--) {
    const message = chat.messages[at];
    if (!message || message.id <= oldest) break;
    const place = placeOf(message);
    if (message.id <= (me.read.get(place) ?? '') || !countsAsUnread(message, user.id) || !isServed(message, access, now)) continue;
    const counts = places.get(place) ?? { unread: 0, unread_quiet: 0, mentions: 0 };
    counts.unread++;
    if (message.silent) counts.unread_quiet++;
    if (message.mentions.includes(user.id)) counts.mentions++;
    places.set(place, counts);
  }
  return places;
}

/** The newest message of a chat, or of one of its topics, that isn't a thread reply. */
export function lastMessage(site: Site, access: ChatAccess, place?: Place): Message | null {
  const { chat } = access;
  const now = site.now();
  for (let at = chat.messages.length - 1; at >= 0; at--) {
    const message = chat.messages[at];
    if (message && message.thread_root_id === null && (!place || placeOf(message) === place) && isServed(message, access, now))
      return message;
  }
  return null;
}

export function lastLine(site: Site, { chat, user }: ChatAccess, message: Message): LastMessage {
  const { deleted, kind, sender_id, epoch, ciphertext, nonce, created_at } = message;
  const sender = site.state.users.get(sender_id ?? 0);
  const topic = chat.forum && message.topic_id !== null ? chat.topics.get(message.topic_id) : undefined;
  return {
    deleted,
    kind,
    sender_id,
    mine: sender_id === user.id,
    names: sender ? { [sender.id]: sender.name } : {},
    epoch,
    ciphertext,
    nonce,
    topic: topic ? { icon: topic.icon, title: topic.title } : null,
    created_at,
  };
}

/** The other person of a direct chat. */
export function peerOf(site: Site, chat: Conversation, user: number): User | null {
  if (chat.type !== 'direct') return null;
  const other = [...chat.members.keys()].find((id) => id !== user);
  return site.state.users.get(other ?? 0) ?? null;
}

export function conversationRow(site: Site, access: ChatAccess): ConversationRow {
  const { chat, me, user } = access;
  const peer = peerOf(site, chat, user.id);
  const last = lastMessage(site, access);
  let unread = 0;
  let quiet = 0;
  for (const counts of unreadByPlace(site, access).values()) {
    unread += counts.unread;
    quiet += counts.unread_quiet;
  }
  return {
    id: chat.id,
    type: chat.type,
    saved: chat.saved,
    title: chat.title,
    photo: chat.photo,
    peer: peer && { id: peer.id, name: peer.name, login: peer.login, public_key: peer.key?.public_key ?? null },
    epoch: chat.epoch,
    keys: keysOf(me),
    forum: chat.forum,
    pinned: me.pinned,
    archived: me.archived,
    muted_until: me.muted_until,
    unread,
    unread_quiet: quiet,
    last_at: last?.created_at ?? chat.created_at,
    last: last && lastLine(site, access, last),
  };
}

function memberView(site: Site, id: number, membership: Membership, viewer: User): Member | null {
  const user = site.state.users.get(id);
  if (!user) return null;
  // A user who hides their online status doesn't see that of others either.
  const hidden = id !== viewer.id && !(user.show_online && viewer.show_online);
  return {
    id,
    name: user.name,
    login: user.login,
    public_key: user.key?.public_key ?? null,
    online: !hidden && site.realtime.online(id),
    last_seen_at: hidden ? null : user.last_seen_at,
    seen_hidden: hidden,
    active: isActive(user),
    member_role: membership.role,
    joined_at: membership.joined_at,
  };
}

/** The pinned message of a chat or topic. */
export function pinnedIn(site: Site, access: ChatAccess, place: Place): MessageRow | null {
  const id = access.chat.pins.get(place);
  const message = id === undefined ? null : findMessage(site, access, id);
  return message && (messageRows(site, access, [message])[0] ?? null);
}

export function conversationDetail(site: Site, access: ChatAccess): ConversationDetail {
  const { chat, me, user } = access;
  return {
    id: chat.id,
    type: chat.type,
    saved: chat.saved,
    title: chat.title,
    photo: chat.photo,
    epoch: chat.epoch,
    keys: keysOf(me),
    role: chat.type === 'group' ? me.role : 'member',
    forum: chat.forum,
    pinned: me.pinned,
    archived: me.archived,
    muted_until: me.muted_until,
    pinned_message: pinnedIn(site, access, 'general'),
    timer: chat.timer,
    timers: TIMERS,
    members: [...chat.members].flatMap(([id, membership]) => memberView(site, id, membership, user) ?? []),
  };
}

/** Counts the replies to these messages. Replies are always newer, so the search starts at the oldest of the messages. */
function threadsOf(site: Site, chat: Conversation, roots: readonly Message[]) {
  const threads = new Map<Id, { count: number; last_at: number }>();
  const wanted = new Set(roots.map(({ id }) => id));
  const now = site.now();
  const first = roots.reduce((id, root) => (root.id < id ? root.id : id), '~');
  for (let at = indexFrom(chat.messages, first); at < chat.messages.length; at++) {
    const reply = chat.messages[at];
    if (!reply || reply.thread_root_id === null || reply.deleted || !wanted.has(reply.thread_root_id) || !isLive(reply, now)) continue;
    threads.set(reply.thread_root_id, { count: (threads.get(reply.thread_root_id)?.count ?? 0) + 1, last_at: reply.created_at });
  }
  return threads;
}

export function messageRows(site: Site, { chat, user }: ChatAccess, messages: readonly Message[]): MessageRow[] {
  const threads = threadsOf(site, chat, messages);
  return messages.map((message) => {
    const { poll } = message;
    const row: MessageRow = {
      id: message.id,
      sender_id: message.sender_id,
      kind: message.kind,
      deleted: message.deleted,
      epoch: message.epoch,
      ciphertext: message.ciphertext,
      nonce: message.nonce,
      created_at: message.created_at,
      edited: message.edited_at !== null,
      edited_at: message.edited_at,
      expires_at: message.expires_at,
      reply_to: message.reply_to,
      thread_root_id: message.thread_root_id,
      topic_id: message.topic_id,
      reactions: message.reactions.map(({ emoji, users }) => ({ emoji, count: users.length, mine: users.includes(user.id) })),
      thread: threads.get(message.id) ?? null,
      system: message.system,
      secret: cardOf(site, message, user.id),
      recipients: copiesOf(site, message).map(({ first_opened_at }) => ({ opened: first_opened_at !== null })),
    };
    if (poll) {
      const counts: Record<string, number> = {};
      for (const options of poll.votes.values()) for (const option of options) counts[option] = (counts[option] ?? 0) + 1;
      row.poll = { counts, voters: poll.votes.size, mine: poll.votes.get(user.id) ?? [], closed: poll.closed };
    }
    return row;
  });
}

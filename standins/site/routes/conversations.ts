/*
 * Lists a user's chats, shows one, and creates group and direct chats together with their sealed
 * keys. Both create routes check the people and the keys before they store a chat, then give each
 * membership its key and announce the chat. The server never makes a key here: the client sends
 * one for each person.
 */
import { chatOf, directChat, recipientWithKey, accessTo } from '../chats';
import type { AddRoutes } from '../http';
import { Refusal } from '../refusals';
import { listOf, memberKeys, oneOf, optional, title, integer } from '../validation';
import { addConversation, type Conversation, type Membership, newMembership, type User } from '../state';
import { avatarsOf, conversationDetail, conversationRow } from '../views';

type MemberKeys = ReturnType<typeof memberKeys>;

/** Throws unless there is exactly one new key for each of these people, all of this epoch. */
export function checkKeysFor(keys: MemberKeys, people: readonly number[], epoch: number): void {
  // Equal lengths and full cover together rule out duplicates and strangers, provided that people
  // has no repeats. For people 1 and 2, keys for 1 and 1 fail because 2 is missing, and keys for
  // 1, 2 and 3 fail on length.
  const sealedTo = new Set(keys.map(({ user_id }) => user_id));
  const exact = keys.length === people.length && people.every((id) => sealedTo.has(id)) && keys.every((key) => key.epoch === epoch);
  if (!exact) throw new Refusal('invalid_request');
}

/**
 * Adds to each member's keys and leaves earlier epochs in place. A key for someone who isn't a
 * member is dropped silently, so add the members first.
 */
export const giveKeys = (chat: Conversation, keys: MemberKeys) => {
  for (const { user_id, epoch, sealed_key } of keys) chat.members.get(user_id)?.keys.push({ epoch, sealed_key });
};

export const conversations: AddRoutes = (site, { get, post }) => {
  get('/api/conversations', ({ user, query }) => {
    const archived = query({ archived: optional(oneOf('1')) }).archived !== undefined;
    const listed: { chat: Conversation; me: Membership; user: User }[] = [];
    let archivedCount = 0;
    for (const chat of site.state.conversations.values()) {
      const me = chat.members.get(user.id);
      if (!me || me.hidden) continue;
      // Counts before the filter below, so the main list can show how many archived chats it
      // leaves out. Hidden chats count in neither.
      if (me.archived) archivedCount++;
      if (me.archived === archived) listed.push({ chat, me, user });
    }
    const rows = listed.map((access) => conversationRow(site, access));
    // Pinned chats come first, then the latest activity, with 0 for a chat that has none. The
    // greater id breaks a tie, which keeps the order steady between requests.
    rows.sort((a, b) => Number(b.pinned) - Number(a.pinned) || (b.last_at ?? 0) - (a.last_at ?? 0) || (a.id < b.id ? 1 : -1));
    return { conversations: rows, avatars: avatarsOf(site), ...(archived ? {} : { archived_count: archivedCount }) };
  });

  get('/api/conversations/:id', (call) => conversationDetail(site, chatOf(site, call)));

  post('/api/conversations/group', (call) => {
    const { user } = call;
    const body = call.read({ title: title(128), member_ids: listOf(integer(1)), keys: memberKeys });
    const people = [user.id, ...body.member_ids];
    // The creator counts as one of the people, so naming yourself as a member is a duplicate and
    // is refused.
    if (people.length < 2 || new Set(people).size < people.length) throw new Refusal('invalid_request');
    for (const id of people) recipientWithKey(site, id);
    checkKeysFor(body.keys, people, 1);
    const now = site.now();
    const members = new Map(people.map((id) => [id, newMembership({ joined_at: now, role: id === user.id ? 'owner' : 'member' })]));
    const chat = addConversation(site.state, { id: site.newId(), type: 'group', title: body.title, created_at: now, members });
    giveKeys(chat, body.keys);
    for (const id of body.member_ids) site.alert(id, { type: 'chat.added', actor: user.id, conversation_id: chat.id });
    site.announce(chat, 'members', null, user.id);
    return { id: chat.id };
  });

  post('/api/conversations/direct', (call) => {
    const { user } = call;
    const { user_id: peer, keys } = call.read({ user_id: integer(1), keys: memberKeys });
    // A chat with yourself shrinks to one person here, so it has one membership and needs one key.
    const people = [...new Set([user.id, peer])];
    let chat = directChat(site, user.id, peer);
    // A chat at epoch 0 has no first keys yet, so it goes on to the steps below and is reused
    // there. For a later epoch, the keys in the request are ignored.
    if (chat && chat.epoch > 0) {
      // The other person may have created the chat at the same time: return it.
      const { me } = accessTo(site, chat.id, user);
      if (me.hidden) {
        me.hidden = false;
        site.announce(chat, 'settings', null, user.id, [user.id]);
      }
      return { id: chat.id };
    }
    for (const id of people) recipientWithKey(site, id);
    checkKeysFor(keys, people, 1);
    const now = site.now();
    chat ??= addConversation(site.state, {
      id: site.newId(),
      type: 'direct',
      saved: peer === user.id,
      created_at: now,
      members: new Map(people.map((id) => [id, newMembership({ joined_at: now })])),
    });
    chat.epoch = 1;
    // A reused chat may be hidden for this user, who has just asked to open it.
    accessTo(site, chat.id, user).me.hidden = false;
    giveKeys(chat, keys);
    site.announce(chat, 'members', null, user.id);
    return { id: chat.id };
  });
};

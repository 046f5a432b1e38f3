/*
 * Adds and removes members in one request, along with the keys that the change calls for. All
 * checks run before the first change, so a refused request leaves the group as it was.
 * Memberships, epoch and keys change next, and then the people are told.
 */
import { chatOf, lastId, manages, recipientWithKey } from '../chats';
import type { AddRoutes } from '../http';
import { postSystemRow } from '../posting';
import { Refusal } from '../refusals';
import { listOf, memberKeys, integer } from '../validation';
import { newMembership, type Place } from '../state';
import { giveKeys, checkKeysFor } from './conversations';

/**
 * Changes a group's members. Users do this on the site's own pages, not in this app. The client sends the keys, because only a member can
 * create and encrypt them.
 */
export const members: AddRoutes = (site, { post }) => {
  post('/api/conversations/:id/members', (call) => {
    const access = chatOf(site, call);
    const { chat, user } = access;
    if (!manages(access)) throw new Refusal('forbidden');
    const { add, remove, epoch, keys } = call.read({
      add: listOf(integer(1)),
      remove: listOf(integer(1)),
      epoch: integer(1),
      keys: memberKeys,
    });
    // Everyone to be removed must be a member, and the owner can't be removed.
    const known = remove.every((id) => chat.members.has(id) && chat.members.get(id)?.role !== 'owner');
    const fresh = add.every((id) => !chat.members.has(id));
    // Finds repeated ids: adding 4 and 4 gives one distinct id for two entries, and is refused.
    const changed = new Set([...add, ...remove]).size;
    if (!known || !fresh || changed === 0 || changed < add.length + remove.length) throw new Refusal('invalid_request');
    for (const id of add) recipientWithKey(site, id);
    const staying = [...chat.members.keys()].filter((id) => !remove.includes(id));
    // A removal needs a new key, so that removed members can't read later messages.
    const next = remove.length > 0 ? chat.epoch + 1 : chat.epoch;
    // At epoch 3, a removal must send 4 and a mere addition 3. A client that missed another change
    // fails here.
    if (epoch !== next) throw new Refusal('stale_key');
    checkKeysFor(keys, remove.length > 0 ? [...staying, ...add] : add, next);

    const now = site.now();
    // Taken before the change, so that removed people are told as well.
    const told = [...chat.members.keys(), ...add];
    // New members start with everything marked as read; an empty chat gives them no marks.
    const newest = lastId(chat);
    const places: Place[] = ['general', ...chat.topics.keys()];
    for (const id of add)
      chat.members.set(id, newMembership({ joined_at: now, read: new Map(newest ? places.map((place) => [place, newest]) : []) }));
    for (const id of remove) {
      chat.members.delete(id);
      site.realtime.leave(chat.id, id);
    }
    chat.epoch = next;
    // Runs after the new memberships exist, because giveKeys skips people who have none.
    giveKeys(chat, keys);
    for (const id of add) site.alert(id, { type: 'chat.added', actor: user.id, conversation_id: chat.id });
    site.announce(chat, 'members', null, user.id, told);
    site.announce(chat, 'keys', null, user.id);
    postSystemRow(site, chat, user.id);
  });
};

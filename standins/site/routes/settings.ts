/*
 * Changes the settings of a chat. Pinning, archiving, muting and hiding belong to one member: they
 * are stored in the member's record and announced with that user's id as the last argument. The
 * timer and the forum switch are stored in the chat itself, apply to everyone in it and need the
 * right to manage it.
 */
import { chatOf, lastId, manages, mustManage } from '../chats';
import type { ApiCall, AddRoutes } from '../http';
import { postSystemRow } from '../posting';
import { Refusal } from '../refusals';
import { flag, nullable, oneOf, optional } from '../validation';
import type { Seconds } from '../state';
import { TIMERS } from '../views';

/** Muting without an end is stored as a time in 100 years. Clients recognise it because no other choice is that long. */
const FOR_EVER = 100 * 366 * 24 * 3600;

const muteFields = { muted: optional(flag), mute_seconds: optional(oneOf(3600, 28_800, 86_400, 604_800)) };

/**
 * A request must change exactly one setting. False counts as a value, so { pinned: false } passes,
 * but { pinned: true, archived: false } is refused.
 */
const only = (body: Record<string, unknown>) => {
  if (Object.values(body).filter((value) => value !== undefined).length !== 1) throw new Refusal('invalid_request');
};

/**
 * A duration wins over the flag. At 1000, mute_seconds 3600 gives 4600, muted true gives the time
 * in 100 years, and muted false gives null.
 */
const mutedUntil = (now: Seconds, muted: boolean | undefined, seconds: number | undefined): Seconds | null =>
  seconds !== undefined ? now + seconds : muted ? now + FOR_EVER : null;

/** Returns the time until which the request mutes a chat or topic. Null if it unmutes. */
export function readMute(call: ApiCall, now: Seconds): Seconds | null {
  const body = call.read(muteFields);
  only(body);
  return mutedUntil(now, body.muted, body.mute_seconds);
}

export const settings: AddRoutes = (site, { post }) => {
  post('/api/conversations/:id/settings', (call) => {
    const { chat, me, user } = chatOf(site, call);
    const body = call.read({ ...muteFields, pinned: optional(flag), archived: optional(flag) });
    only(body);
    // Compares with undefined because false is a real choice, which unpins. As exactly one field
    // is set, the last branch is reached only by a request about muting.
    if (body.pinned !== undefined) me.pinned = body.pinned;
    else if (body.archived !== undefined) me.archived = body.archived;
    else me.muted_until = mutedUntil(site.now(), body.muted, body.mute_seconds);
    site.announce(chat, 'settings', null, user.id, [user.id]);
  });

  post('/api/conversations/:id/timer', (call) => {
    const access = chatOf(site, call);
    const { chat, user } = access;
    mustManage(access);
    if (chat.saved) throw new Refusal('forbidden');
    chat.timer = call.read({ seconds: nullable(oneOf(...TIMERS)) }).seconds;
    postSystemRow(site, chat, user.id);
    site.announce(chat, 'settings', null, user.id);
  });

  post('/api/conversations/:id/forum', (call) => {
    const access = chatOf(site, call);
    if (!manages(access)) throw new Refusal('forbidden');
    const { chat, user } = access;
    chat.forum = call.read({ on: flag }).on;
    site.announce(chat, 'settings', null, user.id);
  });

  post('/api/conversations/:id/hide', (call) => {
    const { chat, me, user } = chatOf(site, call);
    if (chat.saved) throw new Refusal('forbidden');
    call.read({});
    me.hidden = true;
    // An empty chat has no last message, so the earlier mark is kept.
    me.cleared_to = lastId(chat) ?? me.cleared_to;
    site.announce(chat, 'settings', null, user.id, [user.id]);
  });
};

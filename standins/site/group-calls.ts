import { accessToken } from '../livekit/token';
import { isInCall } from './calls';
import type { ChatAccess } from './chats';
import { Refusal } from './refusals';
import type { Site } from './site';
import type { GroupCallRecord, Id, User } from './state';
import type { ServerGroupCall } from './wire';

/** Access tokens are valid for longer than any call lasts. */
const TOKEN_S = 6 * 3600;

export const groupCallView = ({ id, conversation, epoch, members, created_at }: GroupCallRecord): ServerGroupCall => ({
  id,
  conversation_id: conversation,
  epoch,
  members: [...members].map(([user, { hand }]) => ({ id: user, hand })),
  created_at,
});

export const callIn = (site: Site, conversation: Id): GroupCallRecord | null =>
  [...site.state.group_calls.values()].find((call) => call.conversation === conversation) ?? null;

function announce(site: Site, call: GroupCallRecord, actor: number | null): void {
  const chat = site.state.conversations.get(call.conversation);
  if (chat) site.announce(chat, 'call', null, actor);
}

/** Starts the group's call, or adds the user to the running one. */
export function joinCall(site: Site, { chat, user }: ChatAccess): GroupCallRecord {
  if (chat.type !== 'group') throw new Refusal('group_only');
  if (!site.settings.group_calls) throw new Refusal('group_calls_off');
  if (isInCall(site, user.id)) throw new Refusal('already_in_call');
  const now = site.now();
  const call: GroupCallRecord = callIn(site, chat.id) ?? {
    id: site.newId(),
    conversation: chat.id,
    epoch: chat.epoch,
    created_at: now,
    started_by: user.id,
    members: new Map(),
    took_part: [],
  };
  // A second device of the same user replaces the first one.
  const known = call.members.get(user.id);
  if (!known && call.members.size >= site.settings.max_in_call) throw new Refusal('call_full');
  site.state.group_calls.set(call.id, call);
  call.members.set(user.id, { hand: known?.hand ?? false, stayed_at: now });
  if (!call.took_part.includes(user.id)) call.took_part.push(user.id);
  if (!known) announce(site, call, user.id);
  return call;
}

export function tokenFor(site: Site, call: GroupCallRecord, { id, name }: User): string {
  const now = site.now();
  const video = { room: call.id, roomJoin: true, canPublish: true, canSubscribe: true };
  return accessToken({ iss: 'tessarine', sub: `u${id}`, name, nbf: now - 10, exp: now + TOKEN_S, video }, site.mediaSecret);
}

/** Records that the user is still in the call. Returns false if they are no longer a member of it. */
export function stayIn(site: Site, id: Id, user: number): boolean {
  tidyGroupCalls(site);
  const member = site.state.group_calls.get(id)?.members.get(user);
  if (!member || !site.settings.in_call) return false;
  member.stayed_at = site.now();
  return true;
}

export function raiseHand(site: Site, id: Id, user: number, up: boolean): void {
  const call = site.state.group_calls.get(id);
  const member = call?.members.get(user);
  if (!call || !member) throw new Refusal('call_gone');
  if (member.hand === up) return;
  member.hand = up;
  announce(site, call, user);
}

export function leaveCall(site: Site, id: Id, user: number): void {
  const call = site.state.group_calls.get(id);
  if (!call?.members.delete(user)) return;
  if (call.members.size === 0) {
    site.state.group_calls.delete(id);
    const past = { chat_id: call.conversation, kind: 'group', status: 'answered', started_at: call.created_at } as const;
    const duration_s = site.now() - call.created_at;
    for (const each of call.took_part)
      site.state.past_calls.push({ id, user: each, direction: each === call.started_by ? 'out' : 'in', duration_s, ...past });
  }
  announce(site, call, user);
}

/** Removes members who have sent no `stay` request for too long, or who have left the group. */
export function tidyGroupCalls(site: Site): void {
  const oldest = site.now() - site.settings.stay_seconds;
  for (const call of site.state.group_calls.values())
    for (const [user, { stayed_at }] of call.members)
      if (stayed_at <= oldest || !site.state.conversations.get(call.conversation)?.members.has(user)) leaveCall(site, call.id, user);
}

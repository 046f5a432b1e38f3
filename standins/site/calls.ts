import { isActive, type ChatAccess } from './chats';
import { addPastCall, isMissed } from './past-calls';
import { Refusal } from './refusals';
import type { Site } from './site';
import { type CallOutcome, type CallRecord, type Id, newMessage, type User } from './state';
import { peerOf } from './views';
import type { ServerCall } from './wire';

/** An active call ends after this time without a request from either side. */
const SILENCE_S = 60;
/** How long an ended call can still be read. */
const KEPT_S = 600;

const isOn = ({ state }: CallRecord) => state !== 'ended';
const partiesOf = ({ caller, callee }: CallRecord) => [caller, callee];

/** The call as one of its two people sees it. */
export function callView(site: Site, call: CallRecord, user: number): ServerCall {
  const { id, conversation, epoch, state, outcome, video, caller, callee } = call;
  const peer = site.state.users.get(caller === user ? callee : caller);
  return {
    id,
    conversation_id: conversation,
    epoch,
    state,
    outcome,
    outgoing: caller === user,
    video,
    peer: { id: peer?.id ?? null, name: peer?.name ?? null },
    // No ICE servers are needed, because all clients run on this machine.
    ice_servers: [],
  };
}

/** Finds a call. For anybody but its two people it doesn't exist. */
export function callOf(site: Site, id: Id, user: User): CallRecord {
  const call = site.state.calls.get(id);
  if (!call || !partiesOf(call).includes(user.id)) throw new Refusal('not_found');
  call.used_at = site.now();
  return call;
}

const callsOn = (site: Site, user: number) => [...site.state.calls.values()].filter((call) => isOn(call) && partiesOf(call).includes(user));

const isInMeeting = (site: Site, user: number) => [...site.state.group_calls.values()].some(({ members }) => members.has(user));

/** Whether the user is in a call or is calling somebody, on any device. */
export const isInCall = (site: Site, user: number): boolean =>
  callsOn(site, user).some(({ state, caller }) => state === 'active' || caller === user);

/** The user's newest call that is active or ringing. */
export const currentCall = (site: Site, user: number): CallRecord | null => callsOn(site, user).at(-1) ?? null;

const tell = (site: Site, users: readonly number[], what: string, { id }: CallRecord) => {
  site.changes++;
  for (const user of users) site.realtime.tell(user, 'call', { what, call_id: id });
};

export function placeCall(site: Site, { chat, user }: ChatAccess, video: boolean): CallRecord {
  const peer = chat.saved ? null : peerOf(site, chat, user.id);
  if (!peer) throw new Refusal('direct_only');
  if (!site.settings.calls_allowed) throw new Refusal('calls_not_allowed');
  // A user who is being called may still call somebody.
  if (isInCall(site, user.id) || isInMeeting(site, user.id)) throw new Refusal('already_in_call');
  if (!isActive(peer) || !peer.key) throw new Refusal('peer_unavailable');
  const now = site.now();
  const isBusy = currentCall(site, peer.id) !== null || isInMeeting(site, peer.id);
  const call: CallRecord = {
    id: site.newId(),
    conversation: chat.id,
    epoch: chat.epoch,
    caller: user.id,
    callee: peer.id,
    video,
    state: 'ringing',
    outcome: null,
    started_at: now,
    accepted_at: null,
    ended_at: null,
    used_at: now,
    batches: [],
  };
  site.state.calls.set(call.id, call);
  if (isBusy) endCall(site, call, 'busy');
  else tell(site, [peer.id], 'ring', call);
  return call;
}

export function acceptCall(site: Site, call: CallRecord, user: User): void {
  if (call.callee !== user.id) throw new Refusal('forbidden');
  // Also refused if the user has already answered on another device.
  if (call.state !== 'ringing') throw new Refusal('call_gone');
  Object.assign(call, { state: 'active', accepted_at: site.now() });
  tell(site, partiesOf(call), 'accepted', call);
}

/** The outcome of a call that this person ends. */
export const outcomeOf = ({ state, caller }: CallRecord, user: number): CallOutcome =>
  state === 'active' ? 'answered' : caller === user ? 'cancelled' : 'declined';

export function endCall(site: Site, call: CallRecord, outcome: CallOutcome): void {
  if (!isOn(call)) return;
  const now = site.now();
  const { caller, callee, video, conversation, accepted_at, started_at } = call;
  Object.assign(call, { state: 'ended', outcome, ended_at: now });
  const seconds = accepted_at === null ? 0 : now - accepted_at;
  const chat = site.state.conversations.get(conversation);
  if (chat) {
    const expires_at = chat.timer === null ? null : now + chat.timer;
    const system = { outcome, seconds, video };
    const row = newMessage({ id: site.newId(), sender_id: caller, kind: 'call', epoch: chat.epoch, created_at: now, expires_at, system });
    chat.messages.push(row);
    for (const member of chat.members.values()) member.hidden = false;
    site.announce(chat, 'call', row.id, caller);
  }
  addPastCall(site.state, {
    id: call.id,
    chat_id: conversation,
    caller,
    callee,
    video,
    outcome,
    started_at,
    seconds: accepted_at === null ? null : seconds,
  });
  if (isMissed(outcome)) site.alert(callee, { type: 'call.missed', actor: caller, conversation_id: conversation });
  tell(site, partiesOf(call), 'ended', call);
}

export function addBatch(site: Site, call: CallRecord, user: User, batch: { ciphertext: string; nonce: string }): void {
  if (!isOn(call)) throw new Refusal('call_gone');
  // Ignore a repeated batch: a client that missed the response sends it again.
  if (call.batches.some(({ nonce }) => nonce === batch.nonce)) return;
  call.batches.push({ id: call.batches.length + 1, ...batch });
  tell(
    site,
    partiesOf(call).filter((party) => party !== user.id),
    'signal',
    call,
  );
}

/** Ends calls that nobody answers, and those that both sides have lost. Clients have no timeouts of their own. */
export function tidyCalls(site: Site): void {
  const now = site.now();
  for (const call of site.state.calls.values()) {
    if (call.state === 'ringing' && call.started_at + site.settings.ring_seconds <= now) endCall(site, call, 'missed');
    else if (call.state === 'active' && call.used_at + SILENCE_S <= now) endCall(site, call, 'answered');
    else if (call.ended_at !== null && call.ended_at + KEPT_S <= now) site.state.calls.delete(call.id);
  }
}

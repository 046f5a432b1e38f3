import type * as td from '../../mobile/src/tg-core/td';
import { arrive, chatOf } from './chats';
import type { Client } from './client';
import { make } from './records';
import { Refusal } from './refusal';

const RINGS_MS = 30_000;
type Reason = td.CallDiscardReason['@type'];

/** Starts an incoming call. It ends as missed if nobody answers. */
export function ring(client: Client, user_id: number, is_video: boolean): void {
  const { session, world } = client;
  const call = make('call', {
    id: ++session.lastCall,
    unique_id: String(++world.lastNumber),
    user_id,
    is_video,
    state: make('callStatePending', { is_created: true, is_received: true }),
  });
  session.calls.set(call.id, call);
  client.emit('updateCall', { call });
  client.later(RINGS_MS, () => session.calls.has(call.id) && endCall(client, call.id, 'callDiscardReasonMissed'));
}

/** Ends a call, and adds a message about it to the chat with the caller. */
export function endCall(client: Client, id: number | undefined, reason: Reason, duration = 0): void {
  const { session } = client;
  const call = session.calls.get(id ?? 0);
  if (!call) throw new Refusal(400, 'Call not found');
  session.calls.delete(call.id);
  const discard_reason = make(reason);
  client.emit('updateCall', { call: { ...call, state: make('callStateDiscarded', { reason: discard_reason }) } });
  const { unique_id, is_video, user_id } = call;
  arrive(client, chatOf(client, user_id), make('messageCall', { unique_id, is_video, discard_reason, duration }));
}

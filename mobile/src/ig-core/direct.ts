import { ApiFailure } from '../core/api-failure';
import { utf8Length } from '../crypto';
import type { TextKey } from '../i18n';
import type { IgSession } from './accounts';
import { IgAuthError, IgError, IgRateLimitError, IgWindowClosedError } from './errors';
import { previewOf } from './preview';
import { type IgDirectMessage, type IgDirectThread, type IgOutgoing, type IgTrace, ownMessage } from './records';
import { canSend, capabilities, type IgReplyWindow, replyWindow } from './reply-window';
import type { IgSync } from './sync';

const HOUR_MS = 3_600_000;
const LAST_HOURS = 6;
/** Instagram refuses longer texts without naming the reason. */
const MAX_TEXT_BYTES = 1000;

/** Returns how long a thread can be answered. This is unknown until a message of the other side, or the whole thread, is loaded. */
export function windowOf({ account, store }: IgSession, { id, lastInboundAt }: IgDirectThread, now: number): IgReplyWindow {
  const unknown = lastInboundAt === null && store.messagesCursor(id) !== null && capabilities(account.kind).replyWindow;
  return unknown ? { state: 'unknown' } : replyWindow(account.kind, lastInboundAt, now);
}

/** Instagram's API can't send messages to a group. */
export const canAnswer = (session: IgSession, thread: IgDirectThread, now: number): boolean =>
  !thread.group && canSend(windowOf(session, thread, now));

export type WindowNotice = { closed: boolean } & (
  | { key: 'ig_fwd_window_closed' | 'ig_window_closed' | 'ig_window_human_agent' }
  | { key: 'ig_window_hours'; hours: number }
);

/** Returns the notice about the time left to reply, or null if there is plenty. */
export function windowNotice(session: IgSession, thread: IgDirectThread, now: number): WindowNotice | null {
  if (thread.group) return { key: 'ig_fwd_window_closed', closed: true };
  const window = windowOf(session, thread, now);
  if (window.state === 'closed') return { key: 'ig_window_closed', closed: true };
  if (window.state === 'human_agent') return { key: 'ig_window_human_agent', closed: false };
  if (window.state !== 'open') return null;
  const hours = Math.ceil((window.closesAt - now) / HOUR_MS);
  return hours <= LAST_HOURS ? { key: 'ig_window_hours', hours, closed: false } : null;
}

/** Returns the thread with the time up to which it is to be marked as read, or null if the last message is our own. */
export function seenTarget(thread: IgDirectThread, messages: readonly IgDirectMessage[]): IgDirectThread | null {
  const last = messages.findLast(({ failed }) => !failed);
  if (!last || last.outgoing || last.pending) return null;
  return last.at > thread.lastAt ? { ...thread, lastAt: last.at } : thread;
}

export type SendFailureKey = Extract<TextKey, 'ig_send_window_closed' | `ig_error_${string}` | 'ig_reconnect'>;
export type SendResult = { ok: true } | { ok: false; key: SendFailureKey };

/** Whether Instagram refused a text for its length. */
export const isTooLong = (error: unknown, text: string): boolean =>
  error instanceof IgError && error.status === 400 && utf8Length(text) > MAX_TEXT_BYTES;

function failureKey(error: unknown, outgoing: IgOutgoing): SendFailureKey {
  if (error instanceof IgWindowClosedError) return 'ig_send_window_closed';
  if (error instanceof IgRateLimitError) return 'ig_error_rate_limited';
  if (error instanceof ApiFailure && error.code === 'instagram_media_limit') return 'ig_error_media_limit';
  if (error instanceof IgAuthError) return 'ig_reconnect';
  return outgoing.kind === 'text' && isTooLong(error, outgoing.text) ? 'ig_error_too_long' : 'ig_error_generic';
}

export interface IgSendTarget {
  session: IgSession;
  sync: IgSync | null;
  thread: IgDirectThread;
}

/** Loads a thread's new messages. */
async function read({ session: { store }, sync, thread: { id } }: IgSendTarget): Promise<void> {
  // A stopped sync or a closed account loads nothing. That must fail, or a message that has arrived would seem to be missing.
  const check = () => {
    if (!sync || !store.thread(id) || store.state.get() === 'reconnect') throw new IgAuthError();
  };
  check();
  await sync!.loadMessages(id);
  check();
}

/**
 * Shows a message at once and sends it. If that fails, the message stays in the thread, marked as failed. To send it again, call this with
 * the same `localId`: then it arrives only once.
 */
export async function sendMessage(to: IgSendTarget, outgoing: IgOutgoing, localId: string): Promise<SendResult> {
  const { session, sync } = to;
  const { account, backend, store, idempotent } = session;
  const { id } = to.thread;
  const before = store.traceOf(id, localId);
  const message = {
    ...ownMessage(id, outgoing, { id: localId, from: account.igId, at: backend.now() }),
    local: true,
    trace: before,
  };
  const leaveTrace = (trace?: IgTrace) => store.patchMessage(id, localId, () => ({ trace }));
  sync?.activity();
  store.addPending(id, message);
  try {
    await idempotent.once<IgTrace>({
      name: localId,
      before,
      begin: async () => {
        // Load the thread first: its messages tell how long it can be answered, and which messages are there already.
        if (store.messagesCursor(id) === undefined) await read(to);
        return store.newTrace(id, backend.now());
      },
      look: async (trace) => {
        leaveTrace(trace);
        await read(to);
        const waits = store
          .messages(id)
          .get()
          .some((one) => one.id === localId);
        return waits ? 'not yet' : 'done';
      },
      act: async (trace) => {
        leaveTrace(trace);
        // Store the attempt before the request. If the app quits now, its next start knows about it.
        await session.saved();
        const thread = store.thread(id) ?? to.thread;
        const sent = await backend
          .send(thread, outgoing, windowOf(session, thread, backend.now()))
          // Uploading a video takes a while, and the message arrives after that: update the time of the attempt.
          .finally(() => (trace.at = backend.now()));
        store.settlePending(id, localId, sent ?? { ...message, trace, id: `sent-${localId}` });
      },
    });
    // A message that was found at Instagram hides its local copy. Mark the copy as failed: it reappears if the found message turns out to
    // be a different one with the same content.
    store.patchMessage(id, localId, () => ({ pending: false, failed: true }));
  } catch (error) {
    store.settlePending(id, localId, null);
    // The message was refused and no earlier attempt can have arrived: an equal message at Instagram is another one.
    if (!idempotent.has(localId)) leaveTrace();
    if (error instanceof IgAuthError) store.state.set('reconnect');
    return { ok: false, key: failureKey(error, outgoing) };
  }
  const last = store
    .messages(id)
    .get()
    .findLast(({ pending, failed }) => !pending && !failed);
  if (last) store.updateThread(id, { lastAt: last.at, ...previewOf(last), previewOutgoing: last.outgoing });
  return { ok: true };
}

/** Sends a failed text message again. */
export const retryMessage = (to: IgSendTarget, { id, text, replyTo }: IgDirectMessage): Promise<SendResult> =>
  sendMessage(to, { kind: 'text', text, ...(replyTo !== null && { replyTo }) }, id);

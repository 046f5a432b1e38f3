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
/** Instagram takes no longer text, and doesn't say that this is why. */
const MAX_TEXT_BYTES = 1000;

/** How long a thread may be answered. Until all its messages were loaded, the other side's last word may just not be known. */
export function windowOf({ account, store }: IgSession, { id, lastInboundAt }: IgDirectThread, now: number): IgReplyWindow {
  const unknown = lastInboundAt === null && store.messagesCursor(id) !== null && capabilities(account.kind).replyWindow;
  return unknown ? { state: 'unknown' } : replyWindow(account.kind, lastInboundAt, now);
}

/** Instagram lets nobody write into a group from here. */
export const canAnswer = (session: IgSession, thread: IgDirectThread, now: number): boolean =>
  !thread.group && canSend(windowOf(session, thread, now));

export type WindowNotice = { closed: boolean } & (
  | { key: 'ig_fwd_window_closed' | 'ig_window_closed' | 'ig_window_human_agent' }
  | { key: 'ig_window_hours'; hours: number }
);

/** What the user should know of the time to answer; null when there is plenty. */
export function windowNotice(session: IgSession, thread: IgDirectThread, now: number): WindowNotice | null {
  if (thread.group) return { key: 'ig_fwd_window_closed', closed: true };
  const window = windowOf(session, thread, now);
  if (window.state === 'closed') return { key: 'ig_window_closed', closed: true };
  if (window.state === 'human_agent') return { key: 'ig_window_human_agent', closed: false };
  if (window.state !== 'open') return null;
  const hours = Math.ceil((window.closesAt - now) / HOUR_MS);
  return hours <= LAST_HOURS ? { key: 'ig_window_hours', hours, closed: false } : null;
}

/** The thread as it is to be marked as read, up to its last message; null when the last word is ours. */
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

export interface Sending {
  session: IgSession;
  sync: IgSync | null;
  thread: IgDirectThread;
}

/** Brings what a thread has got since it was last read. */
async function read({ session: { store }, sync, thread: { id } }: Sending): Promise<void> {
  // A sync that has stopped, or whose account was closed, brings nothing: that would pass for finding nothing.
  const check = () => {
    if (!sync || !store.thread(id) || store.state.get() === 'reconnect') throw new IgAuthError();
  };
  check();
  await sync!.loadMessages(id);
  check();
}

/**
 * Shows a message at once and sends it. One that failed stays, marked as such, and takes its own place when it is sent again: under
 * the same id it arrives once, however often it is tried.
 */
export async function sendMessage(to: Sending, outgoing: IgOutgoing, localId: string): Promise<SendResult> {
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
        // Only its messages tell how long a thread can be answered, and what is there already.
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
        // Whenever the app ends from here on, its next start knows of this try.
        await session.saved();
        const thread = store.thread(id) ?? to.thread;
        const sent = await backend
          .send(thread, outgoing, windowOf(session, thread, backend.now()))
          // The upload of a video takes a while, and it arrives after that.
          .finally(() => (trace.at = backend.now()));
        store.settlePending(id, localId, sent ?? { ...message, trace, id: `sent-${localId}` });
      },
    });
    // One that was found stands hidden behind Instagram's. Should that turn out to be another one alike, it was never sent.
    store.patchMessage(id, localId, () => ({ pending: false, failed: true }));
  } catch (error) {
    store.settlePending(id, localId, null);
    // Refused, and never tried before: an equal message is another one.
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

/** Sends a failed text again, which the message itself still holds. */
export const retryMessage = (to: Sending, { id, text, replyTo }: IgDirectMessage): Promise<SendResult> =>
  sendMessage(to, { kind: 'text', text, ...(replyTo !== null && { replyTo }) }, id);

import { createObservable, type Observable } from '../core/store';
import type { IgComment, IgDirectMessage, IgDirectThread, IgMedia, IgPage } from './records';

type Order<T> = (one: T, other: T) => number;
interface Named {
  id: string;
}

const byId: Order<Named> = (one, other) => (one.id < other.id ? -1 : Number(one.id > other.id));
const threadOrder: Order<IgDirectThread> = (one, other) => other.lastAt - one.lastAt || byId(one, other);
const mediaOrder: Order<IgMedia> = (one, other) => other.at - one.at || byId(one, other);
const commentOrder: Order<IgComment> = (one, other) => one.at - other.at || byId(one, other);
/** What is still being sent stands last, whatever this computer's clock says. */
const messageOrder: Order<IgDirectMessage> = (one, other) =>
  Number(one.pending ?? false) - Number(other.pending ?? false) || one.at - other.at || byId(one, other);

/** Joins new items to a list: one with a known id takes the place of the old one, or of what `combine` makes of both. */
export function mergeById<T extends Named>(
  old: readonly T[],
  items: readonly T[],
  order: Order<T>,
  combine: (old: T, next: T) => T = (_, next) => next,
): readonly T[] {
  const all = new Map(old.map((item) => [item.id, item]));
  for (const item of items) {
    const known = all.get(item.id);
    all.set(item.id, known ? combine(known, item) : item);
  }
  return [...all.values()].toSorted(order);
}

export type PagePlace = 'latest' | 'older';

const SAME_SENDING_MS = 60_000;
const kindOf = ({ attachments: [first] }: IgDirectMessage) => first?.type ?? 'text';

/**
 * Without the local messages that Instagram turns out to have: the answer to their sending was lost, or is still on its way.
 * Each message that was unknown so far accounts for one of them.
 */
function withoutArrived(old: readonly IgDirectMessage[], items: readonly IgDirectMessage[]): readonly IgDirectMessage[] {
  if (!old.some(({ local }) => local)) return old;
  const known = new Set(old.map(({ id }) => id));
  const left = [...old];
  for (const item of items) {
    if (!item.outgoing || known.has(item.id)) continue;
    const at = left.findIndex(
      (one) => one.local && one.text === item.text && kindOf(one) === kindOf(item) && Math.abs(one.at - item.at) <= SAME_SENDING_MS,
    );
    if (at >= 0) left.splice(at, 1);
  }
  return left;
}

/** What is known of one open account. Pages may overlap: nothing stands in it twice. */
export class IgAccountStore {
  readonly threads: Observable<readonly IgDirectThread[]> = createObservable<readonly IgDirectThread[]>([]);
  readonly unread: Observable<number> = createObservable(0);
  readonly media: Observable<readonly IgMedia[]> = createObservable<readonly IgMedia[]>([]);
  /** "reconnect" once Instagram no longer takes the account's sign-in. A new connection opens a new store. */
  readonly state: Observable<'ready' | 'reconnect'> = createObservable<'ready' | 'reconnect'>('ready');
  threadsCursor: string | null = null;
  mediaCursor: string | null = null;
  readonly #messages = new Map<string, Observable<readonly IgDirectMessage[]>>();
  readonly #messagesCursors = new Map<string, string | null>();
  readonly #comments = new Map<string, Observable<readonly IgComment[]>>();

  thread(id: string): IgDirectThread | undefined {
    return this.threads.get().find((thread) => thread.id === id);
  }

  applyThreads({ items, cursor }: IgPage<IgDirectThread>, place: PagePlace): void {
    // A page knows only the last message, and that may be our own.
    const merged = mergeById(this.threads.get(), items, threadOrder, (old, next) => ({
      ...next,
      lastInboundAt: Math.max(old.lastInboundAt ?? 0, next.lastInboundAt ?? 0) || null,
    }));
    // A refresh of the first page must not undo how far back the list was read.
    if (place === 'older' || (this.threadsCursor === null && merged.length === items.length)) this.threadsCursor = cursor;
    this.#setThreads(merged);
  }

  updateThread(id: string, change: Partial<IgDirectThread>): void {
    const threads = this.threads.get();
    if (!threads.some((thread) => thread.id === id)) return;
    this.#setThreads(threads.map((thread) => (thread.id === id ? { ...thread, ...change } : thread)).toSorted(threadOrder));
  }

  messages(thread: string): Observable<readonly IgDirectMessage[]> {
    return listOf(this.#messages, thread);
  }

  /** Undefined until a page of the thread was loaded. */
  messagesCursor(thread: string): string | null | undefined {
    return this.#messagesCursors.get(thread);
  }

  applyMessages(thread: string, { items, cursor }: IgPage<IgDirectMessage>, place: PagePlace): void {
    if (place === 'older' || !this.#messagesCursors.has(thread)) this.#messagesCursors.set(thread, cursor);
    this.messages(thread).set((old) => mergeById(withoutArrived(old, items), items, messageOrder));
    // The time to answer runs from the other side's last word, which may stand before our own.
    const lastInboundAt = items.reduce((newest, { outgoing, at }) => (outgoing ? newest : Math.max(newest, at)), 0);
    if (lastInboundAt > (this.thread(thread)?.lastInboundAt ?? 0)) this.updateThread(thread, { lastInboundAt });
  }

  addPending(thread: string, message: IgDirectMessage): void {
    this.messages(thread).set((old) => mergeById(old, [{ ...message, local: true, pending: true, failed: false }], messageOrder));
  }

  /** Ends the sending of a local message: by the one that Instagram took, or as failed when there is none. */
  settlePending(thread: string, localId: string, sent: IgDirectMessage | null): void {
    this.messages(thread).set((old) => {
      const local = old.find(({ id }) => id === localId);
      const settled = sent ? { ...sent, pending: false, failed: false } : local && { ...local, pending: false, failed: true };
      if (!settled) return old;
      return mergeById(
        old.filter(({ id }) => id !== localId),
        [settled],
        messageOrder,
      );
    });
  }

  /** What could not be sent. A new connection brings a new store, and these are nowhere else. */
  failedMessages(): IgDirectMessage[] {
    return [...this.#messages.values()].flatMap((list) => list.get().filter(({ failed }) => failed));
  }

  keepFailed(messages: readonly IgDirectMessage[]): void {
    for (const message of messages) this.messages(message.threadId).set((old) => mergeById(old, [message], messageOrder));
  }

  /** Takes a message out, since another takes its place. */
  dropMessage(thread: string, id: string): void {
    this.messages(thread).set((old) => old.filter((message) => message.id !== id));
  }

  patchMessage(thread: string, id: string, change: (message: IgDirectMessage) => Partial<IgDirectMessage>): void {
    this.messages(thread).set((old) => old.map((message) => (message.id === id ? { ...message, ...change(message) } : message)));
  }

  comments(media: string): Observable<readonly IgComment[]> {
    return listOf(this.#comments, media);
  }

  applyComments(media: string, { items }: IgPage<IgComment>): void {
    this.comments(media).set((old) => mergeById(old, items, commentOrder));
  }

  /** Null takes the comment out. */
  patchComment(media: string, id: string, change: Partial<IgComment> | null): void {
    this.comments(media).set((old) =>
      change ? old.map((comment) => (comment.id === id ? { ...comment, ...change } : comment)) : old.filter((comment) => comment.id !== id),
    );
  }

  applyMedia({ items, cursor }: IgPage<IgMedia>, place: PagePlace): void {
    this.media.set((old) => mergeById(old, items, mediaOrder));
    if (place === 'older' || this.mediaCursor === null) this.mediaCursor = cursor;
  }

  /** The lists stay, so that whoever watches them sees them empty. */
  clear(): void {
    this.#setThreads([]);
    this.media.set([]);
    this.threadsCursor = this.mediaCursor = null;
    this.#messagesCursors.clear();
    for (const list of this.#messages.values()) list.set([]);
    for (const list of this.#comments.values()) list.set([]);
  }

  #setThreads(threads: readonly IgDirectThread[]): void {
    this.threads.set(threads);
    this.unread.set(threads.reduce((sum, { unread }) => sum + Math.max(0, unread), 0));
  }
}

function listOf<T>(lists: Map<string, Observable<readonly T[]>>, key: string): Observable<readonly T[]> {
  let list = lists.get(key);
  if (!list) lists.set(key, (list = createObservable<readonly T[]>([])));
  return list;
}

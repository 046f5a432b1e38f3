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
    this.messages(thread).set((old) => mergeById(old, items, messageOrder));
    // The time to answer runs from the other side's last word, which may stand before our own.
    const lastInboundAt = items.reduce((newest, { outgoing, at }) => (outgoing ? newest : Math.max(newest, at)), 0);
    if (lastInboundAt > (this.thread(thread)?.lastInboundAt ?? 0)) this.updateThread(thread, { lastInboundAt });
  }

  addPending(thread: string, message: IgDirectMessage): void {
    this.messages(thread).set((old) => mergeById(old, [{ ...message, pending: true, failed: false }], messageOrder));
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

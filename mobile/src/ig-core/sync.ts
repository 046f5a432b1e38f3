import { createObservable } from '../core/store';
import type { PagePlace } from './account-store';
import type { IgSession } from './accounts';
import { IgAuthError, IgRateLimitError } from './errors';
import { type IgPollInput, jittered, pollDelay } from './poll-delay';
import type { IgDirectThread, IgPage } from './records';
import type { IgRelayEvent } from './relay-event';

export interface IgSyncEnv {
  /** Returns a function that cancels the timer. */
  timer(run: () => void, ms: number): () => void;
  now(): number;
  random(): number;
}

type Target = IgPollInput['target'];

interface Progress {
  failures: number;
  /** The running refresh, together with the repetitions requested meanwhile. */
  running: Promise<void> | null;
  /** Another refresh was requested while this one runs. */
  again: boolean;
  cancel: (() => void) | null;
}

/** The newest entry of the last refresh. The next refresh reads pages until it reaches this entry. */
interface Mark {
  id: string;
  at: number;
}

const NOTHING: Mark = { id: '', at: 0 };
const reaches = (entries: readonly Mark[], { id, at }: Mark) =>
  entries.some((entry) => entry.at < at || (entry.at === at && entry.id === id));
const idle = (): Progress => ({ failures: 0, running: null, again: false, cancel: null });

/** Keeps one account's threads, and the messages of the thread on screen, current. */
export class IgSync {
  /** Whether a refresh is running. */
  readonly loading = { inbox: createObservable(false), thread: createObservable(false) };
  readonly #session: IgSession;
  readonly #mode: IgPollInput['mode'];
  readonly #env: IgSyncEnv;
  readonly #onNews: (threads: readonly IgDirectThread[]) => void;
  readonly #progress: Record<Target, Progress> = { inbox: idle(), thread: idle() };
  #stopped = true;
  #foreground = true;
  #realtimeUp = false;
  #open: string | null = null;
  #blockedUntil: number | null = null;
  #active: number;
  #inboxMark: Mark | null = null;
  readonly #threadMarks = new Map<string, Mark>();
  readonly #older = new Map<string, Promise<void>>();
  /** The threads' times as the inbox returned them. Those in the store also change with sent and loaded messages. */
  readonly #times = new Map<string, number>();

  /** `onNews` gets the threads in which the other side wrote, except those that the first refresh finds. */
  constructor(
    session: IgSession,
    mode: IgPollInput['mode'],
    env: IgSyncEnv,
    onNews: (threads: readonly IgDirectThread[]) => void = () => {},
  ) {
    this.#session = session;
    this.#mode = mode;
    this.#env = env;
    this.#onNews = onNews;
    this.#active = env.now();
  }

  start(): void {
    if (!this.#stopped) return;
    this.#stopped = false;
    void this.refreshInbox();
  }

  stop(): void {
    this.#stopped = true;
    this.#cancel('inbox');
    this.#cancel('thread');
  }

  setForeground(foreground: boolean): void {
    if (foreground === this.#foreground) return;
    this.#foreground = foreground;
    if (foreground) this.activity();
    // Refresh at once. The timer starts over at every switch, so it would never end for a user who switches windows every minute.
    if (foreground && !this.#realtimeUp) this.look();
    else this.#reschedule();
  }

  setRealtime(up: boolean): void {
    if (up === this.#realtimeUp) return;
    this.#realtimeUp = up;
    // Events from before the connection are not sent again.
    if (up && this.#mode === 'push') this.look();
    else if (!up) this.#reschedule();
  }

  /** Polls more often for a while: the user does something in Instagram, so a reply is likely. */
  activity(): void {
    this.#active = this.#env.now();
  }

  /** Refreshes the inbox and the open thread now. */
  look(): void {
    void this.refreshInbox();
    void this.#refreshOpenThread();
  }

  /** Sets the thread that is on screen. */
  openThread(id: string | null): void {
    this.#open = id;
    this.#cancel('thread');
    this.#progress.thread.failures = 0;
    if (id === null) return;
    this.activity();
    void this.#refreshOpenThread();
  }

  onEvent({ kind, peer }: IgRelayEvent): void {
    if (kind === 'unlinked' || kind === 'comment') return;
    void this.refreshInbox();
    const thread = this.#openedThread();
    if (thread && (peer === null || thread.peers.some(({ id }) => id === peer))) void this.#refreshOpenThread();
  }

  /** Resolves when the refresh has ended. Never fails: a failed refresh is repeated later. */
  refreshInbox(): Promise<void> {
    return this.#refresh('inbox', async () => {
      const isNew = this.#openedThread() === undefined;
      await this.#loadInbox();
      // A thread that was opened from a notification may have been unknown until now.
      if (isNew) void this.#refreshOpenThread();
    });
  }

  /** Fails if the request fails. */
  loadOlderThreads(): Promise<void> {
    const { backend, store } = this.#session;
    const cursor = store.threadsCursor;
    if (cursor === null || this.#stopped) return Promise.resolve();
    return this.#once('', async () => {
      const page = await this.#asked('inbox', backend.threads(cursor));
      if (!this.#stopped) this.#apply(page, 'older');
    });
  }

  /** Fails if the request fails. */
  loadOlderMessages(id: string): Promise<void> {
    const { backend, store } = this.#session;
    const thread = store.thread(id);
    const cursor = store.messagesCursor(id) ?? null;
    if (!thread || cursor === null || this.#stopped) return Promise.resolve();
    return this.#once(id, async () => {
      const page = await this.#asked('thread', backend.messages(thread, cursor));
      if (!this.#stopped) store.applyMessages(id, page, 'older');
    });
  }

  /** Loads a thread's newest messages, even if it isn't on screen. Fails if the request fails. */
  async loadMessages(id: string): Promise<void> {
    const thread = this.#session.store.thread(id);
    if (thread && !this.#stopped) await this.#asked('thread', this.#loadThread(thread));
  }

  /** Runs one request for older entries per list. A scrolled list asks repeatedly, and a late response would set its cursor back. */
  #once(list: string, load: () => Promise<void>): Promise<void> {
    const loading = this.#older.get(list) ?? load().finally(() => this.#older.delete(list));
    this.#older.set(list, loading);
    return loading;
  }

  #openedThread(): IgDirectThread | undefined {
    return this.#open === null ? undefined : this.#session.store.thread(this.#open);
  }

  #apply(page: IgPage<IgDirectThread>, place: PagePlace): void {
    for (const { id, lastAt } of page.items) this.#times.set(id, lastAt);
    this.#session.store.applyThreads(page, place);
  }

  async #loadInbox(): Promise<void> {
    const { backend } = this.#session;
    const mark = this.#inboxMark;
    let newest: Mark | null = null;
    for (let cursor: string | null = null; ;) {
      const page = await backend.threads(cursor);
      if (this.#stopped) return;
      // An unknown thread isn't necessarily new: it also moves up when another one is deleted.
      const isNew = ({ id, lastAt }: IgDirectThread) => lastAt > (this.#times.get(id) ?? (mark?.at ?? 0) - 1);
      const news = page.items.filter((thread) => !thread.previewOutgoing && isNew(thread));
      this.#apply(page, 'latest');
      if (mark && news.length > 0) this.#onNews(news);
      const marks = page.items.map(({ id, lastAt }) => ({ id, at: lastAt }));
      newest ??= marks[0] ?? NOTHING;
      // If this page doesn't reach the last refresh, there are more new threads on the next one.
      cursor = mark && !reaches(marks, mark) ? page.cursor : null;
      if (cursor === null) break;
    }
    this.#inboxMark = newest;
  }

  async #loadThread(thread: IgDirectThread): Promise<void> {
    const { backend, store } = this.#session;
    const mark = this.#threadMarks.get(thread.id) ?? this.#unclearMark(thread);
    let newest: Mark | null = null;
    for (let cursor: string | null = null; ;) {
      const page = await backend.messages(thread, cursor);
      if (this.#stopped) return;
      store.applyMessages(thread.id, page, 'latest');
      newest ??= page.items[0] ?? NOTHING;
      cursor = reaches(page.items, mark) ? null : page.cursor;
      if (cursor === null) break;
    }
    this.#threadMarks.set(thread.id, { id: newest.id, at: newest.at });
  }

  /** The first load reads back to the oldest message whose arrival is unknown. Many newer ones may have come since. */
  #unclearMark({ id }: IgDirectThread): Mark {
    const traces = this.#session.store
      .messages(id)
      .get()
      .flatMap(({ trace }) => trace ?? []);
    return { id: '', at: Math.min(...traces.map(({ since }) => since)) };
  }

  #refreshOpenThread(): Promise<void> {
    if (!this.#openedThread()) return Promise.resolve();
    return this.#refresh('thread', async () => {
      const thread = this.#openedThread();
      if (!thread) return;
      await this.#loadThread(thread);
      if (this.#open !== thread.id) this.#progress.thread.again = true;
    });
  }

  #refresh(target: Target, load: () => Promise<void>): Promise<void> {
    const progress = this.#progress[target];
    if (this.#stopped) return Promise.resolve();
    if (progress.running) progress.again = true;
    else progress.running = this.#run(target, load).finally(() => (progress.running = null));
    return progress.running!;
  }

  async #run(target: Target, load: () => Promise<void>): Promise<void> {
    const progress = this.#progress[target];
    this.loading[target].set(true);
    do {
      progress.again = false;
      this.#cancel(target);
      try {
        await load();
        progress.failures = 0;
      } catch (error) {
        this.#failed(target, error);
      }
    } while (progress.again && !this.#stopped && !this.#blocked());
    this.loading[target].set(false);
    this.#schedule(target);
  }

  /** For requests that the user has made: a refused sign-in stops the sync, and the error is passed on. */
  async #asked<T>(target: Target, answer: Promise<T>): Promise<T> {
    try {
      return await answer;
    } catch (error) {
      if (error instanceof IgAuthError) this.#failed(target, error);
      throw error;
    }
  }

  #failed(target: Target, error: unknown): void {
    if (this.#stopped) return;
    if (error instanceof IgAuthError) {
      this.#session.store.state.set('reconnect');
      this.stop();
    } else if (error instanceof IgRateLimitError) this.#blockedUntil = this.#env.now() + error.retryAfterMs;
    else this.#progress[target].failures++;
  }

  #blocked(): boolean {
    return this.#blockedUntil !== null && this.#env.now() < this.#blockedUntil;
  }

  #reschedule(): void {
    this.#schedule('inbox');
    this.#schedule('thread');
  }

  #schedule(target: Target): void {
    this.#cancel(target);
    if (this.#stopped || (target === 'thread' && this.#open === null)) return;
    const { now, timer, random } = this.#env;
    const delay = pollDelay({
      target,
      mode: this.#mode,
      foreground: this.#foreground,
      realtimeUp: this.#realtimeUp,
      idleMs: now() - this.#active,
      failures: this.#progress[target].failures,
      blockedUntil: this.#blockedUntil,
      now: now(),
    });
    if (delay === null) return;
    const run = () => void (target === 'inbox' ? this.refreshInbox() : this.#refreshOpenThread());
    this.#progress[target].cancel = timer(run, this.#blocked() ? delay : jittered(delay, random));
  }

  #cancel(target: Target): void {
    this.#progress[target].cancel?.();
    this.#progress[target].cancel = null;
  }
}

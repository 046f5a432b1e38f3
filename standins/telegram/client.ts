import type * as td from '../../mobile/src/tg-core/td';
import type { TdBareClient, TdBoundRecord } from '../../desktop/src/tdlib/binding';
import type { Account } from './account';
import { make, type Part } from './records';
import { Refusal } from './refusal';
import { Session } from './session';
import { type World, fileRecord } from './world';

interface Listeners {
  update: ((update: TdBoundRecord) => void)[];
  error: ((error: unknown) => void)[];
  close: (() => void)[];
}

/** The binding has a record's type in "_", TDLib in "@type". Quotes inside texts are escaped, so only real keys match. */
const toBinding = (json: string): TdBoundRecord => JSON.parse(json.replaceAll('"@type":', '"_":')) as TdBoundRecord;
const toLibrary = (request: object): object => JSON.parse(JSON.stringify(request).replaceAll('"_":', '"@type":')) as object;

const FAILED = 'The simulated Telegram library failed:';

/** Updates that change nothing in the stored account. */
const PASSING =
  /^update(AuthorizationState|ConnectionState|Option|ChatAction|UnreadChatCount|NotificationGroup|Call|NewChat|ChatAvailableReactions)$/;

/** Functions of other modules that every client needs. */
interface ClientDeps {
  answer(client: Client, request: object): Promise<object>;
  announceChat(client: Client, id: number): void;
}

/** One client of the simulated TDLib. Its events, their order and its errors are those of the real binding. */
export class Client implements TdBareClient {
  authorization: td.AuthorizationState = make('authorizationStateWaitTdlibParameters');
  /** Undefined until `setTdlibParameters`. */
  account: Account | undefined;
  /** State that ends with this client, and isn't stored. */
  readonly session = new Session();
  /** Whether closing the client also deletes the account's data. */
  forgotten = false;

  private readonly work: ClientDeps;
  private closed = false;
  private closing: Promise<void> | undefined;
  private readonly listeners: Listeners = { update: [], error: [], close: [] };
  private readonly timers = new Set<NodeJS.Timeout>();
  private readonly waiting = new Set<(failure: Refusal) => void>();
  private outbox: (() => void)[] = [];
  private sending = false;

  constructor(work: ClientDeps) {
    this.work = work;
    setImmediate(() => this.enter('authorizationStateWaitTdlibParameters'));
  }

  on<K extends keyof Listeners>(event: K, listener: Listeners[K][number]): this {
    (this.listeners[event] as Listeners[K][number][]).push(listener);
    return this;
  }
  isClosed(): boolean {
    return this.closed;
  }

  get world(): World {
    if (!this.account?.world) throw new Refusal(401, 'Unauthorized');
    return this.account.world;
  }
  get isReady(): boolean {
    return this.authorization['@type'] === 'authorizationStateReady';
  }

  /** Converts a record to JSON, with the current state of every file in it. */
  private json(value: unknown): string {
    const world = this.account?.world;
    return JSON.stringify(value, (_, one: unknown) => {
      const file = one as Partial<td.file> | null;
      return world && file?.['@type'] === 'file' && !file.local ? fileRecord(world, file.id!) : one;
    });
  }

  /** Delivers updates and answers in their original order. Each is handled completely before the next one is delivered. */
  private put(deliver: () => void): void {
    this.outbox.push(deliver);
    if (this.sending) return;
    this.sending = true;
    const next = () => {
      const batch = this.outbox;
      this.outbox = [];
      for (const [at, one] of batch.entries()) {
        one();
        // The caller gets an answer in a microtask, so the rest of the batch has to wait for it.
        if (answers.has(one)) {
          this.outbox = [...batch.slice(at + 1), ...this.outbox];
          break;
        }
      }
      if (this.outbox.length > 0) setImmediate(next);
      else this.sending = false;
    };
    setImmediate(next);
  }

  emit<K extends td.AnyUpdate['@type']>(type: K, part: Part<K>): void {
    const { chat_id = 0, message } = part as { chat_id?: number; message?: td.message };
    if (this.isReady) this.work.announceChat(this, chat_id || (message?.chat_id ?? 0));
    const json = this.json(make(type, part));
    this.put(() => {
      if (!this.closed || type === 'updateAuthorizationState') this.tell(json);
    });
    if (this.isReady && !PASSING.test(type)) this.account?.change();
  }
  private tell(json: string): void {
    for (const listener of this.listeners.update) listener(toBinding(json));
  }

  enter<K extends td.AuthorizationState['@type']>(type: K, part: Part<K> = {}): void {
    this.authorization = make(type, part) as unknown as td.AuthorizationState;
    this.emit('updateAuthorizationState', { authorization_state: this.authorization });
  }

  /** Runs `act` after a delay, unless the client is closed before. Returns a function that cancels it. */
  later(ms: number, act: () => void): () => void {
    const timer = setTimeout(() => {
      this.timers.delete(timer);
      if (this.closing) return;
      try {
        act();
      } catch (failure) {
        console.error(FAILED, failure);
      }
    }, ms);
    this.timers.add(timer);
    return () => clearTimeout(timer);
  }

  invoke(request: object): Promise<TdBoundRecord> {
    if (this.closed) throw new Error('A closed client cannot be reused, create a new client');
    return new Promise((done, fail) => {
      this.waiting.add(fail);
      const settle = (deliver: () => void) => {
        if (!this.waiting.delete(fail)) return;
        answers.add(deliver);
        this.put(deliver);
      };
      setImmediate(async () => {
        try {
          const json = this.json(await this.work.answer(this, toLibrary(request)));
          settle(() => done(toBinding(json)));
        } catch (failure) {
          if (!(failure instanceof Refusal)) console.error(FAILED, failure);
          settle(() => fail(failure instanceof Refusal ? failure : new Refusal(500, String(failure))));
        }
      });
    });
  }

  close(): Promise<void> {
    return (this.closing ??= this.end());
  }
  private async end(): Promise<void> {
    // Requests made before closing still take effect.
    await new Promise(setImmediate);
    for (const timer of this.timers) clearTimeout(timer);
    if (!this.forgotten) this.enter('authorizationStateClosing');
    while (this.sending) await new Promise(setImmediate);
    this.account?.close(this.forgotten);
    this.closed = true;
    for (const fail of this.waiting) fail(new Refusal(500, 'Request aborted'));
    this.waiting.clear();
    for (const listener of this.listeners.close) listener();
    this.enter('authorizationStateClosed');
    await new Promise(setImmediate);
  }
}

const answers = new WeakSet<() => void>();

import type { SiteSocket } from './client';
import { type ColleagueClient, type OpenedMessage, Refused } from './colleague-client';
import type { CallEvent } from './colleague-phone';
import type { Id } from './state';

export type ReceivedMessage = OpenedMessage;

interface ChatEvent {
  conversation_id: Id;
  what: string;
  message_id: Id | null;
  actor_id: number | null;
}

const BEAT_MS = 30_000;

/** Follows the realtime channel: decrypts new messages, passes on calls, and sends typing events. */
export class ColleagueEvents {
  #socket: SiteSocket | null = null;
  #closed = false;
  /** Each channel is joined only once, even if two replies start at the same time: the site doesn't answer a second subscription. */
  readonly #joined = new Map<Id, Promise<unknown>>();
  readonly #unheard: ReceivedMessage[] = [];
  readonly #waiting = new Set<() => void>();
  readonly #listeners = new Set<(message: ReceivedMessage) => Promise<void>>();

  constructor(
    private readonly client: ColleagueClient,
    private readonly phone: { take(event: CallEvent): Promise<void> },
  ) {}

  /** Resolves when the first connection is open. */
  async open(): Promise<void> {
    // This request signs in again if the session has expired. Opening the socket wouldn't, because it needs no session.
    await this.client.get('/api/me');
    const socket = await this.client.socket();
    await this.client.join(socket, `private-user.${this.client.user.id}`);
    if (this.#closed) return socket.close();
    this.#socket = socket;
    this.#joined.clear();
    void this.#follow(socket);
    void this.#followCalls(socket);
  }

  async #follow(socket: SiteSocket): Promise<void> {
    // The site closes sockets that send nothing.
    const beat = setInterval(() => socket.say('pusher:ping', {}), BEAT_MS).unref();
    try {
      for (;;) await this.#take((await socket.next('chat')).data as ChatEvent).catch((failure: Error) => this.#complain(failure));
    } catch {
      // The connection is lost. The loop below opens a new one.
    } finally {
      clearInterval(beat);
    }
    while (!this.#closed) {
      try {
        return await this.open();
      } catch (failure) {
        // The password has changed. More attempts would lock the account.
        if (failure instanceof Refused && failure.code === 'invalid_credentials') return this.#complain(failure);
        await new Promise((done) => setTimeout(done, 500).unref());
      }
    }
  }

  async #followCalls(socket: SiteSocket): Promise<void> {
    try {
      for (;;) {
        const event = (await socket.next('call')).data as CallEvent;
        void this.phone.take(event).catch((failure: Error) => this.#complain(failure));
      }
    } catch {
      // The connection is lost. `#follow` opens the next one.
    }
  }

  async #take({ what, conversation_id: chat, message_id, actor_id }: ChatEvent): Promise<void> {
    if (what !== 'message' || message_id === null || actor_id === this.client.user.id) return;
    // Not found if the message was deleted at once or belongs to a thread.
    const message = (await this.client.read(chat)).find(({ id }) => id === message_id);
    if (!message) return;
    this.#unheard.push(message);
    for (const wake of this.#waiting) wake();
    for (const listener of this.#listeners) void listener(message).catch((failure: Error) => this.#complain(failure));
  }

  #complain(failure: Error): void {
    if (!this.#closed) console.error(`${this.client.user.login} could not follow: ${failure.message}`);
  }

  async nextMessage(matches: (message: ReceivedMessage) => boolean = () => true): Promise<ReceivedMessage> {
    for (;;) {
      const at = this.#unheard.findIndex(matches);
      if (at >= 0) return this.#unheard.splice(at, 1)[0]!;
      await new Promise<void>((done) => {
        const wake = () => {
          this.#waiting.delete(wake);
          done();
        };
        this.#waiting.add(wake);
      });
    }
  }

  listen(listener: (message: ReceivedMessage) => Promise<void>): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  async typing(chat: Id): Promise<void> {
    const channel = `presence-conversation.${chat}`;
    const socket = this.#socket;
    if (!socket) throw new Error('There is no connection.');
    const joining = this.#joined.get(chat) ?? this.client.join(socket, channel);
    this.#joined.set(chat, joining);
    try {
      await joining;
    } catch (failure) {
      this.#joined.delete(chat);
      throw failure;
    }
    socket.say('client-typing', { id: this.client.user.id }, channel);
  }

  close(): void {
    this.#closed = true;
    this.#socket?.close();
  }
}

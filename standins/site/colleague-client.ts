import {
  ChatKeys,
  type EncryptedPayload,
  type MessagePayload,
  type UnlockedKey,
  decryptPayload,
  encryptPayload,
  ensureUserKey,
} from '../../mobile/src/crypto';
import type { SecretApi } from '../../mobile/src/chats/secrets/secrets';
import { type Answer, COLLEAGUE_AGENT, SiteClient, type SiteSocket } from './client';
import type { Id } from './state';
import type { ConversationDetail, ConversationRow, MessagePage, MessageRow, SessionUser } from './wire';

/** An error response of the site. */
export class Refused extends Error {
  constructor(
    readonly status: number,
    readonly code: string,
    readonly body: unknown,
  ) {
    super(`${status} ${code}`);
  }
}

export interface ColleagueOptions {
  /** The site's port on 127.0.0.1. */
  port: number;
  publicOrigin: string;
  login: string;
  password: string;
  /** Returns a valid code of the second factor. */
  code(): string;
}

/** A message with its decrypted payload, which is null if this person can't decrypt it. */
export interface OpenedMessage extends MessageRow {
  conversation_id: Id;
  payload: MessagePayload | null;
}

/** A signed-in user with their keys: sends requests, encrypts and decrypts. */
export class ColleagueClient implements SecretApi {
  user!: SessionUser;
  readonly #client: SiteClient;
  #key!: UnlockedKey;
  #keys!: ChatKeys;
  #signingIn: Promise<void> | null = null;

  private constructor(private readonly options: ColleagueOptions) {
    this.#client = new SiteClient(options.port, options.publicOrigin);
    this.#client.agent = COLLEAGUE_AGENT;
  }

  static async open(options: ColleagueOptions): Promise<ColleagueClient> {
    const client = new ColleagueClient(options);
    await client.#signIn();
    const key = await ensureUserKey(client, client.user.id, options.password);
    if (!key) throw new Error(`The password of ${options.login} does not open the key.`);
    client.#key = key;
    client.#keys = new ChatKeys(key);
    return client;
  }

  /** Signs in once for all requests that find the session expired. */
  #signIn(): Promise<void> {
    this.#signingIn ??= this.#signInOnce().finally(() => (this.#signingIn = null));
    return this.#signingIn;
  }

  async #signInOnce(): Promise<void> {
    const { login, password, code } = this.options;
    const { status, body } = await this.#client.signIn(login, password, code);
    if (status !== 200 || body.next) throw new Refused(status, body.error ?? body.next, body);
    this.user = body.user;
  }

  async #ask(send: () => Promise<Answer>): Promise<Answer> {
    let answer = await send();
    if (answer.status === 401 || answer.status === 419) {
      // Tests move the clock until sessions expire. A POST then fails with 419, because its CSRF token is checked first.
      await this.#signIn();
      answer = await send();
    }
    if (answer.status >= 400) throw new Refused(answer.status, answer.body.error, answer.body);
    return answer;
  }

  async get<T = unknown>(path: string): Promise<T> {
    return (await this.#ask(() => this.#client.get(path))).body as T;
  }

  async post<T = unknown>(path: string, body: object = {}): Promise<T> {
    return (await this.#ask(() => this.#client.post(path, body))).body as T;
  }

  async upload<T = unknown>(path: string, chunks: readonly Uint8Array[], contentType: string): Promise<T> {
    const body = Buffer.concat(chunks);
    return (await this.#ask(() => this.#client.send('POST', path, body, { 'content-type': contentType }))).body as T;
  }

  async download(path: string, body?: object): Promise<Uint8Array<ArrayBuffer>> {
    const headers = { accept: 'application/octet-stream' };
    return (await this.#ask(() => this.#client.send(body ? 'POST' : 'GET', path, body, headers))).body;
  }

  socket = (): Promise<SiteSocket> => this.#client.socket();
  join = (socket: SiteSocket, channel: string) => this.#client.join(socket, channel);

  /** The person's own key, for secrets and new chats. */
  key = (): UnlockedKey => this.#key;

  async chats(): Promise<ConversationRow[]> {
    return (await this.get<{ conversations: ConversationRow[] }>('/api/conversations')).conversations;
  }

  async detail(chat: Id): Promise<ConversationDetail> {
    const detail = await this.get<ConversationDetail>(`/api/conversations/${chat}`);
    await this.#keys.load(chat, detail.keys);
    return detail;
  }

  /** The chat's current key. */
  chatKey(detail: Pick<ConversationDetail, 'id' | 'epoch'>): Uint8Array {
    const key = this.#keys.get(detail.id, detail.epoch);
    if (!key) throw new Error(`${this.user.login} has no key for epoch ${detail.epoch}.`);
    return key;
  }

  /** Encrypts a payload with the chat's current key and sends it. Tries once more if the key has just changed. */
  async sealed<T>(
    chat: Id,
    payload: MessagePayload,
    send: (detail: ConversationDetail, sealed: EncryptedPayload) => Promise<T>,
  ): Promise<T> {
    const attempt = async () => {
      const detail = await this.detail(chat);
      return send(detail, await encryptPayload(this.chatKey(detail), chat, detail.epoch, payload));
    };
    try {
      return await attempt();
    } catch (failure) {
      if (!(failure instanceof Refused && failure.code === 'stale_key')) throw failure;
      return attempt();
    }
  }

  async #open(chat: Id, row: MessageRow): Promise<OpenedMessage> {
    if (!this.#keys.get(chat, row.epoch)) await this.detail(chat);
    const key = this.#keys.get(chat, row.epoch);
    const payload = key && row.ciphertext && row.nonce ? await decryptPayload(key, chat, row.epoch, row.ciphertext, row.nonce) : null;
    return { ...row, conversation_id: chat, payload };
  }

  /** Returns a page of decrypted messages, oldest first. `query` is a query of the site's API, such as "thread=<id>". */
  async read(chat: Id, query = ''): Promise<OpenedMessage[]> {
    const { messages } = await this.get<MessagePage>(`/api/conversations/${chat}/messages${query && `?${query}`}`);
    return Promise.all(messages.toReversed().map((row) => this.#open(chat, row)));
  }

  close(): void {
    this.#keys.forget();
    this.#key.secretKey.fill(0);
  }
}

import { createObservable } from '../core/store';
import type { OutgoingFolder } from '../desktop/bridge';
import { KeyLostError } from './account-data';
import { stepOf, type AuthStep } from './auth';
import { ChatStore } from './chat-store';
import { closeClient } from './closing';
import { CoreStore } from './core-store';
import { startGifSearch } from './gif-search';
import type * as td from './td';
import type { TdClient, TdUpdate } from './td-client';
import { TdError } from './td-error';
import { Typing } from './typing';

const CLOSE_MS = 10_000;
const TRY_AGAIN_MS = 1000;

interface Feature {
  value: unknown;
  dispose: (() => void) | null;
}

function disposalOf(value: unknown): Feature['dispose'] {
  const owner = value as { dispose?: unknown } | null | undefined;
  return typeof owner?.dispose === 'function' ? () => (owner as { dispose(): void }).dispose() : null;
}

/** An open Telegram account: its client, the state of its sign-in, and its chats. */
export class TgAccount {
  readonly key: string;
  readonly client: TdClient;
  /** The folder of the account's data. */
  readonly folder: string;
  readonly auth = createObservable<AuthStep>({ step: 'starting' });
  readonly core = new CoreStore();
  readonly chats: ChatStore;
  readonly typing = new Typing();
  readonly #parameters: () => Promise<td.setTdlibParameters>;
  readonly #features = new Map<string, Feature>();
  readonly #unfinishedInput: Map<string, unknown>;
  readonly #stop: () => void;
  #asking = false;
  #waitsForParameters = false;

  /**
   * `parameters` returns the request that opens the account's database, and fails if the key can't be read. `begun` holds the user's
   * unfinished input from before a crash of TDLib.
   */
  constructor(
    key: string,
    client: TdClient,
    parameters: () => Promise<td.setTdlibParameters>,
    begun = new Map<string, unknown>(),
    folder = '',
  ) {
    this.key = key;
    this.client = client;
    this.folder = folder;
    this.#parameters = parameters;
    this.#unfinishedInput = begun;
    this.chats = new ChatStore(this);
    this.#stop = client.onUpdate((update) => this.#apply(update));
    startGifSearch(this);
    // The first request starts this client in TDLib, which then reports every state by itself.
    client.invoke({ '@type': 'getAuthorizationState' }).catch(() => {});
  }

  get isReady(): boolean {
    return this.auth.get().step === 'ready';
  }

  /** The account's own user. */
  get me(): td.user | null {
    const { meId, users } = this.core;
    return (meId !== null && users.get(meId)) || null;
  }

  /** The folder for copies of files to send. `purpose` is the id of the chat, or another use such as stories. */
  outgoing(purpose: number | string): OutgoingFolder {
    return `${this.folder}/outgoing/${purpose}`;
  }

  /** Returns the account's object with this name. The first call creates it. */
  feature<T>(name: string, make: (account: TgAccount) => T): T {
    const known = this.#features.get(name);
    if (known) return known.value as T;
    const value = make(this);
    this.#features.set(name, { value, dispose: disposalOf(value) });
    return value;
  }

  /** Like `feature`, but for unfinished input of the user: it survives a crash of TDLib. */
  unfinishedInput<T>(name: string, make: () => T): T {
    if (!this.#unfinishedInput.has(name)) this.#unfinishedInput.set(name, make());
    return this.#unfinishedInput.get(name) as T;
  }

  /** Opens the database, unless it is open. After a failure it can be called again. */
  async open(): Promise<void> {
    if (!this.#waitsForParameters || this.#asking) return;
    this.#asking = true;
    try {
      await this.client.invoke(await this.#parameters());
    } catch (failure) {
      // After other failures nothing changes: the key store may be locked.
      if (failure instanceof KeyLostError) this.auth.set({ step: 'key_lost' });
      else if (failure instanceof TdError) this.#refused(failure);
    } finally {
      this.#asking = false;
    }
  }

  async close(): Promise<void> {
    await closeClient(this.client, CLOSE_MS);
  }

  /** Stops everything but the client. */
  dispose(): void {
    this.#stop();
    this.#waitsForParameters = false;
    const features = [...this.#features.values()];
    this.#features.clear();
    for (const { dispose } of features) dispose?.();
  }

  #refused({ detail }: TdError): void {
    if (!this.#waitsForParameters) return;
    // Another client is still closing and locks the folder. The data isn't damaged.
    if (detail.startsWith("Can't lock file")) setTimeout(() => void this.open(), TRY_AGAIN_MS);
    else this.auth.set({ step: 'damaged' });
  }

  #apply(update: TdUpdate): void {
    this.core.apply(update);
    this.chats.apply(update);
    this.typing.apply(update);
    if (update['@type'] !== 'updateAuthorizationState') return;
    const state = update.authorization_state;
    this.#waitsForParameters = state['@type'] === 'authorizationStateWaitTdlibParameters';
    void this.open();
    if (state['@type'] === 'authorizationStateReady') this.chats.loadMore('main').catch(() => {});
    this.auth.set(stepOf(state));
  }
}

import { listen } from '../core/listeners';
import type * as td from './td';
import { TdClosedError, TdError } from './td-error';

export type TdName = td.Request['@type'];
export type Ask<Name extends TdName> = Extract<td.Request, { '@type': Name }>;
export type TdUpdate = td.AnyUpdate;

/** The longest request that the worker takes. */
const MAX_JSON_LENGTH = 16 * 1024 * 1024;

/** An object that TDLib sent: a response or an update. */
export interface TdRecord {
  '@type'?: unknown;
  '@extra'?: unknown;
  '@client_id'?: unknown;
  [member: string]: unknown;
}

interface Waiting {
  done(answer: TdRecord): void;
  fail(error: Error): void;
  request: string;
}

export const asTdError = ({ code, message }: TdRecord, request: string): TdError => new TdError(Number(code), String(message), request);

/** A TDLib client. Once closed it stays closed. */
export class TdClient {
  readonly #id: number;
  readonly #transmit: (id: number, json: string) => void;
  readonly #waiting = new Map<string, Waiting>();
  readonly #updateListeners = new Set<(update: TdUpdate) => void>();
  readonly #closedListeners = new Set<() => void>();
  #sequence = 1;
  #closed = false;

  constructor(id: number, transmit: (id: number, json: string) => void) {
    this.#id = id;
    this.#transmit = transmit;
  }

  get closed(): boolean {
    return this.#closed;
  }

  async invoke<Name extends TdName>(request: Ask<Name> & { '@type': Name }): Promise<td.Results[Name]> {
    const type = request['@type'];
    if (this.#closed) throw new TdClosedError(type);
    const extra = `${this.#id}:${this.#sequence++}`;
    const json = JSON.stringify({ ...request, '@extra': extra });
    // The worker drops longer requests without an error, so there would never be a response.
    if (json.length > MAX_JSON_LENGTH) throw new TdError(400, 'Request is too long', type);
    const answer = await new Promise<TdRecord>((done, fail) => {
      this.#waiting.set(extra, { done, fail, request: type });
      try {
        this.#transmit(this.#id, json);
      } catch (failure) {
        this.#waiting.delete(extra);
        fail(failure instanceof Error ? failure : new Error(String(failure)));
      }
    });
    return answer as unknown as td.Results[Name];
  }

  /** The listeners are called in the order in which they subscribed. */
  onUpdate(listener: (update: TdUpdate) => void): () => void {
    return listen(this.#updateListeners, listener);
  }

  /** Calls the listener once, when the client closes. If it is closed already, calls it now. */
  onClosed(listener: () => void): () => void {
    if (this.#closed) {
      listener();
      return () => {};
    }
    return listen(this.#closedListeners, listener);
  }

  whenClosed(): Promise<void> {
    return new Promise((resolve) => this.onClosed(resolve));
  }

  /** Handles an object that TDLib sent for this client. */
  receive(record: TdRecord): void {
    const extra = record['@extra'];
    delete record['@extra'];
    delete record['@client_id'];
    if (typeof extra === 'string') {
      const waiting = this.#waiting.get(extra);
      this.#waiting.delete(extra);
      if (record['@type'] === 'error') waiting?.fail(asTdError(record, waiting.request));
      else waiting?.done(record);
      return;
    }
    const update = record as unknown as TdUpdate;
    [...this.#updateListeners].forEach((listener) => this.#tell(listener, update));
    if (update['@type'] === 'updateAuthorizationState' && update.authorization_state['@type'] === 'authorizationStateClosed') this.close();
  }

  #tell(listener: (update: TdUpdate) => void, update: TdUpdate): void {
    try {
      listener(update);
    } catch (failure) {
      // The failure's message may quote the update, and so private messages: log only its name.
      console.warn(`tg-core: a listener failed on ${update['@type']}`, failure instanceof Error ? failure.name : typeof failure);
    }
  }

  /** Marks the client as closed. To close it in TDLib, send the request "close". */
  close(): void {
    if (this.#closed) return;
    this.#closed = true;
    const waiting = [...this.#waiting.values()];
    this.#waiting.clear();
    for (const { fail, request } of waiting) fail(new TdClosedError(request));
    const listeners = [...this.#closedListeners];
    this.#closedListeners.clear();
    for (const listener of listeners) listener();
  }
}

import type * as td from './td';
import { asTdError, TdClient, type Ask, type TdName, type TdRecord } from './td-client';
import { TdError } from './td-error';
import type { TdTransport } from './transport';

/** The page's connection to TDLib. Creates its clients, and passes responses and updates to them. */
export class TdHub {
  readonly #transport: TdTransport;
  readonly #clients = new Map<number, TdClient>();
  #stops: readonly (() => void)[] = [];
  #lost = false;

  constructor(transport: TdTransport) {
    this.#transport = transport;
  }

  /** Whether the worker has crashed and `recover` hasn't been called since. */
  get isLost(): boolean {
    return this.#lost;
  }

  async createClient(): Promise<TdClient> {
    this.#listen();
    const id = await this.#transport.createClientId();
    const client = new TdClient(id, (to, json) => this.#transport.send(to, json));
    this.#clients.set(id, client);
    client.onClosed(() => this.#clients.delete(id));
    return client;
  }

  /** Runs a request that needs no client. */
  async execute<Name extends TdName>(request: Ask<Name> & { '@type': Name }): Promise<td.Results[Name]> {
    const type = request['@type'];
    const json = await this.#transport.execute(JSON.stringify(request));
    if (json === null) throw new TdError(400, 'Request is invalid', type);
    const answer = JSON.parse(json) as TdRecord;
    if (answer['@type'] === 'error') throw asTdError(answer, type);
    return answer as unknown as td.Results[Name];
  }

  recover(): void {
    if (!this.#lost) return;
    this.#lost = false;
    this.#stopListening();
    this.#listen();
  }

  closeAll(): void {
    const clients = [...this.#clients.values()];
    this.#clients.clear();
    for (const client of clients) client.close();
  }

  dispose(): void {
    this.#stopListening();
    this.closeAll();
  }

  #listen(): void {
    if (this.#stops.length > 0) return;
    const lose = () => {
      this.#lost = true;
      this.closeAll();
    };
    const route = (items: readonly string[]) => items.forEach((item) => this.#route(item));
    this.#stops = [this.#transport.onFailure(lose), this.#transport.onReceive(route)];
  }

  #stopListening(): void {
    for (const stop of this.#stops) stop();
    this.#stops = [];
  }

  #route(text: string): void {
    let record: TdRecord | null;
    try {
      record = JSON.parse(text) as TdRecord | null;
    } catch {
      return;
    }
    const id = record?.['@client_id'];
    if (record && typeof id === 'number') this.#clients.get(id)?.receive(record);
  }
}

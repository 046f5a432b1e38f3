import { createStore, type Store } from '../../core/store';
import type { td, TdClient } from '../../tg-core';

const PAUSE_MS = 400;

export interface InlineQuery {
  /** The bot's username. */
  bot: string;
  query: string;
}

/** A text that asks a bot for results: "@gif rain". */
export function parseInlineQuery(text: string): InlineQuery | null {
  const [, bot, query] = /^@([a-z]\w{2,31}) (.*)$/is.exec(text) ?? [];
  return bot === undefined || query === undefined ? null : { bot, query };
}

export interface InlineFind {
  /** The answer that brought it: the result is known by its id only there. */
  queryId: string;
  result: td.InlineQueryResult;
}

export interface InlineState {
  botUserId: number;
  query: string;
  /** Of the newest page. */
  queryId: string;
  results: readonly InlineFind[];
  /** Where the next page begins; empty after the last one. */
  next: string;
  /** Leads to the bot itself. */
  button: td.inlineQueryResultsButton | null;
}

/** Asks the bot that the user names while writing, once they pause. */
export class InlineSearch {
  readonly state: Store<InlineState | null> = createStore<InlineState | null>(null);
  readonly #client: Pick<TdClient, 'invoke'>;
  readonly #chatId: number;
  #timer: ReturnType<typeof setTimeout> | undefined;
  /** Raised by every start and cancelling: answers from before are dropped. */
  #turn = 0;
  #asking = false;

  constructor(client: Pick<TdClient, 'invoke'>, chatId: number) {
    this.#client = client;
    this.#chatId = chatId;
  }

  type(text: string): void {
    clearTimeout(this.#timer);
    const query = parseInlineQuery(text);
    if (query) this.#timer = setTimeout(() => void this.#start(query), PAUSE_MS);
    else this.cancel();
  }

  cancel(): void {
    clearTimeout(this.#timer);
    this.#turn++;
    this.#asking = false;
    this.state.set(null);
  }

  /** The next page. One that doesn't come can be asked for again. */
  async more(): Promise<void> {
    const before = this.state.get();
    if (!before?.next) return;
    await this.#ask(async () => {
      const { botUserId, query, next, results, button } = before;
      const page = await this.#page(botUserId, query, next).catch(() => null);
      return page ? { ...page, results: [...results, ...page.results], button } : before;
    });
  }

  async #start({ bot, query }: InlineQuery): Promise<void> {
    this.#turn++;
    this.#asking = false;
    await this.#ask(async () => {
      try {
        const { type } = await this.#client.invoke({ '@type': 'searchPublicChat', username: bot });
        return type['@type'] === 'chatTypePrivate' ? await this.#page(type.user_id, query, '') : null;
      } catch {
        return null;
      }
    });
  }

  async #ask(answer: () => Promise<InlineState | null>): Promise<void> {
    if (this.#asking) return;
    const turn = this.#turn;
    this.#asking = true;
    const state = await answer();
    if (turn !== this.#turn) return;
    this.#asking = false;
    this.state.set(state);
  }

  async #page(botUserId: number, query: string, offset: string): Promise<InlineState> {
    const request = { bot_user_id: botUserId, chat_id: this.#chatId, query, offset };
    const answer = await this.#client.invoke({ '@type': 'getInlineQueryResults', ...request });
    const { inline_query_id: queryId, results, next_offset: next, button = null } = answer;
    return { botUserId, query, queryId, results: results.map((result) => ({ queryId, result })), next, button };
  }
}

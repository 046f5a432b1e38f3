import { createStore, type Store } from '../../core/store';
import type { td, TdClient } from '../../tg-core';

const PAUSE_MS = 400;

export interface InlineQuery {
  /** The bot's username. */
  bot: string;
  query: string;
}

/** Parses a query to an inline bot, such as "@gif rain". */
export function parseInlineQuery(text: string): InlineQuery | null {
  const [, bot, query] = /^@([a-z]\w{2,31}) (.*)$/is.exec(text) ?? [];
  return bot === undefined || query === undefined ? null : { bot, query };
}

export interface InlineResult {
  /** The id of the response that contained the result. The result's own id is only valid together with it. */
  queryId: string;
  result: td.InlineQueryResult;
}

export interface InlineState {
  botUserId: number;
  query: string;
  /** The id of the newest page. */
  queryId: string;
  results: readonly InlineResult[];
  /** Where the next page begins; empty after the last one. */
  next: string;
  /** A button of the bot above its results. */
  button: td.inlineQueryResultsButton | null;
}

/** Searches with the inline bot that the user names in the text field, after a pause in typing. */
export class InlineSearch {
  readonly state: Store<InlineState | null> = createStore<InlineState | null>(null);
  readonly #client: Pick<TdClient, 'invoke'>;
  readonly #chatId: number;
  #timer: ReturnType<typeof setTimeout> | undefined;
  /** Raised by each new search and by `cancel`. Responses to earlier searches are then ignored. */
  #generation = 0;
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
    this.#generation++;
    this.#asking = false;
    this.state.set(null);
  }

  /** Loads the next page. It can be called again after a failure. */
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
    this.#generation++;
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
    const turn = this.#generation;
    this.#asking = true;
    const state = await answer();
    if (turn !== this.#generation) return;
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

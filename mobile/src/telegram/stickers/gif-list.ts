import { createStore, type Store } from '../../core/store';
import { savedGifs, searchGifs, type td, type TgAccount } from '../../tg-core';

export interface Gif {
  animation: td.animation;
  /** Identifies a search result when it is sent; null for a saved GIF. */
  result: { queryId: string; id: string } | null;
}

interface Search {
  text: string;
  /** The offset of the next page. Empty while a page is loading, and after the last one. */
  next: string;
}

/** The saved GIFs, or the results of a search, which are loaded page by page. */
export class GifList {
  readonly gifs: Store<readonly Gif[]> = createStore<readonly Gif[]>([]);
  readonly #account: TgAccount;
  readonly #chatId: number;
  /** The latest search. Responses to earlier ones are ignored. */
  #search: Search = { text: '', next: '' };

  constructor(account: TgAccount, chatId: number) {
    this.#account = account;
    this.#chatId = chatId;
  }

  /** Starts a search. An empty text shows the saved GIFs. */
  async find(text: string): Promise<void> {
    const search: Search = (this.#search = { text, next: '' });
    if (text !== '') return this.#load(search, []);
    const saved = await savedGifs(this.#account.client);
    if (search === this.#search) this.gifs.set(saved.map((animation) => ({ animation, result: null })));
  }

  /** Loads the next page, if there is one and it isn't being loaded yet. */
  async more(): Promise<void> {
    if (this.#search.next !== '') await this.#load(this.#search, this.gifs.get());
  }

  async #load(search: Search, held: readonly Gif[]): Promise<void> {
    const offset = search.next;
    search.next = '';
    const { queryId, results, next } = await searchGifs(this.#account, this.#chatId, search.text, offset);
    if (search !== this.#search) return;
    search.next = next;
    const known = new Set(held.map(({ result }) => result?.id));
    const found = results.filter(({ id }) => !known.has(id)).map(({ id, animation }) => ({ animation, result: { queryId, id } }));
    this.gifs.set([...held, ...found]);
  }
}

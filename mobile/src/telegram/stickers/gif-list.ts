import { createStore, type Store } from '../../core/store';
import { savedGifs, searchGifs, type td, type TgAccount } from '../../tg-core';

export interface Gif {
  animation: td.animation;
  /** How a search names it; null for a saved one. */
  result: { queryId: string; id: string } | null;
}

interface Search {
  text: string;
  /** Where the next page begins; empty while it is on its way, and after the last one. */
  next: string;
}

/** The saved GIFs, or those that a search finds, page by page. */
export class GifList {
  readonly gifs: Store<readonly Gif[]> = createStore<readonly Gif[]>([]);
  readonly #account: TgAccount;
  readonly #chatId: number;
  /** The latest search: an answer to another one comes too late. */
  #search: Search = { text: '', next: '' };

  constructor(account: TgAccount, chatId: number) {
    this.#account = account;
    this.#chatId = chatId;
  }

  /** An empty text shows the saved ones. */
  async find(text: string): Promise<void> {
    const search: Search = (this.#search = { text, next: '' });
    if (text !== '') return this.#load(search, []);
    const saved = await savedGifs(this.#account.client);
    if (search === this.#search) this.gifs.set(saved.map((animation) => ({ animation, result: null })));
  }

  /** The next page, if there is one and nobody has asked for it. */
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

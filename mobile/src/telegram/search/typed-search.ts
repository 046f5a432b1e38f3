import { createStore, type Store } from '../../core/store';
import type { td } from '../../tg-core';
import type { FoundChats, FoundPage, PageMark } from './find';

const PAUSE_MS = 300;

export interface SearchState {
  chats: FoundChats;
  messages: readonly td.message[];
  next: PageMark;
  /** Whether all results for the current text have arrived. */
  answered: boolean;
}

const NOTHING: SearchState = { chats: { mine: [], public: [] }, messages: [], next: 0, answered: false };

export interface SearchSource {
  messages: (text: string, from?: PageMark) => Promise<FoundPage>;
  /** Calls `onKnown` with the user's own chats as soon as they are found. */
  chats?: (text: string, onKnown: (ids: readonly number[]) => void) => Promise<FoundChats>;
  /** Messages are searched only for texts with at least this many letters. */
  letters?: number;
  /** Called if the search fails while the user types. Without it, such failures are ignored. */
  onFailure?: (failure: unknown) => void;
}

export const messageKey = ({ chat_id, id }: td.message): string => `${chat_id}:${id}`;

/** Searches for the text that the user types, after a pause. The previous results stay until the new ones arrive. */
export class TypedSearch {
  readonly state: Store<SearchState> = createStore(NOTHING);
  readonly #source: SearchSource;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #text = '';
  /** Incremented by every change of the text. Responses for an older text are ignored. */
  #turn = 0;

  constructor(source: SearchSource) {
    this.#source = source;
  }

  type(text: string): void {
    this.close();
    this.#text = text;
    if (!text.trim()) return this.state.set(NOTHING);
    this.state.set((old) => ({ ...old, next: 0, answered: false }));
    this.#timer = setTimeout(() => void this.#search(text, this.#turn), PAUSE_MS);
  }

  /** Loads the next page. If that fails, it throws, and the page can be requested again. */
  async more(): Promise<void> {
    const { next } = this.state.get();
    const turn = this.#turn;
    if (!next) return;
    this.#set({ next: 0 });
    try {
      const page = await this.#source.messages(this.#text, next);
      if (turn !== this.#turn) return;
      const { messages } = this.state.get();
      const known = new Set(messages.map(messageKey));
      this.#set({ messages: [...messages, ...page.messages.filter((one) => !known.has(messageKey(one)))], next: page.next });
    } catch (failure) {
      if (turn !== this.#turn) return;
      this.#set({ next });
      throw failure;
    }
  }

  /** Cancels the search. Responses that are still on their way are ignored. */
  close(): void {
    clearTimeout(this.#timer);
    this.#turn++;
  }

  async #search(text: string, turn: number): Promise<void> {
    const { messages, chats, letters = 1, onFailure } = this.#source;
    const take = async <T>(answer: Promise<T>, change: (answer: T) => Partial<SearchState>) => {
      const found = await answer;
      if (turn === this.#turn) this.#set(change(found));
    };
    const page = text.trim().length < letters ? Promise.resolve<FoundPage>({ messages: [], next: 0 }) : messages(text);
    const showKnown = (mine: readonly number[]) => {
      const others = this.state.get().chats.public.filter((id) => !mine.includes(id));
      if (turn === this.#turn) this.#set({ chats: { mine, public: others } });
    };
    try {
      await Promise.all([take(page, (found) => found), chats && take(chats(text, showKnown), (found) => ({ chats: found }))]);
      if (turn === this.#turn) this.#set({ answered: true });
    } catch (failure) {
      if (turn === this.#turn) onFailure?.(failure);
    }
  }

  #set = (part: Partial<SearchState>): void => this.state.set((old) => ({ ...old, ...part }));
}

import { createStore, type Store } from '../../core/store';
import type { td } from '../../tg-core';
import type { FoundChats, FoundPage, PageMark } from './find';

const PAUSE_MS = 300;

export interface SearchState {
  chats: FoundChats;
  messages: readonly td.message[];
  next: PageMark;
  /** Everything that was asked for the present text has come. */
  answered: boolean;
}

const NOTHING: SearchState = { chats: { mine: [], public: [] }, messages: [], next: 0, answered: false };

export interface SearchSource {
  messages: (text: string, from?: PageMark) => Promise<FoundPage>;
  /** `onKnown` takes the user's own chats as soon as they are found. */
  chats?: (text: string, onKnown: (ids: readonly number[]) => void) => Promise<FoundChats>;
  /** Messages are looked for from this many letters on. */
  letters?: number;
  /** Without it, a search while the user types fails in silence. */
  onFailure?: (failure: unknown) => void;
}

export const messageKey = ({ chat_id, id }: td.message): string => `${chat_id}:${id}`;

/** Looks for what the user types, once they pause. What was found before stays until the new answer is there. */
export class TypedSearch {
  readonly state: Store<SearchState> = createStore(NOTHING);
  readonly #source: SearchSource;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #text = '';
  /** Raised by every change of the text: answers for an older one are dropped. */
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

  /** The next page. A failure is the caller's, and the page can be asked for again. */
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

  /** Waits for nothing any more. */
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

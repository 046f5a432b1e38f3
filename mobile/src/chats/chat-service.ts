import type { ApiClient } from '../core/api-client';
import type { ChatEvent } from '../core/realtime';
import { createStore, type Store } from '../core/store';

export type { ChatEvent };

/** A conversation as the site lists it; the unread numbers are what the badge needs. */
export interface ConversationRow {
  id: string;
  type: 'direct' | 'group';
  saved: boolean;
  title: string | null;
  muted_until: number | null;
  unread: number;
  unread_quiet?: number;
}

export interface ChatListState {
  rows: readonly ConversationRow[];
  avatars: Readonly<Record<string, number | null>>;
  loaded: boolean;
  failed: boolean;
  archivedCount: number;
}

interface ListAnswer {
  conversations: ConversationRow[];
  avatars: Record<string, number | null>;
  archived_count: number;
}

const EMPTY: ChatListState = { rows: [], avatars: {}, loaded: false, failed: false, archivedCount: 0 };
const SETTLE_MS = 300;

/** The organisation's conversations, and the events that change them. */
export class ChatService {
  readonly list: Store<ChatListState> = createStore(EMPTY);
  /** The conversation whose screen has the focus. */
  openConversationId: string | null = null;
  readonly #api: ApiClient;
  readonly #listeners = new Set<(event: ChatEvent) => void>();
  #reload: ReturnType<typeof setTimeout> | undefined;
  #generation = 0;

  constructor(api: ApiClient) {
    this.#api = api;
  }

  /** A background reload never fails: it marks the list instead. */
  async refreshList(poll = false): Promise<void> {
    const generation = this.#generation;
    try {
      const answer = await this.#api.get<ListAnswer>('/api/conversations', { poll });
      if (generation !== this.#generation) return;
      const { conversations: rows, avatars, archived_count: archivedCount } = answer;
      this.list.set({ rows, avatars, loaded: true, failed: false, archivedCount });
    } catch (failure) {
      if (generation !== this.#generation) return;
      this.list.set((old) => ({ ...old, failed: true }));
      if (!poll) throw failure;
    }
  }

  /** Unread messages that are to be heard, over all chats that aren't muted. */
  unreadTotal(now = Date.now() / 1000): number {
    const audible = this.list.get().rows.filter((row) => row.muted_until === null || row.muted_until <= now);
    return audible.reduce((sum, row) => sum + Math.max(0, row.unread - (row.unread_quiet ?? 0)), 0);
  }

  onEvent(listener: (event: ChatEvent) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  /** Passes the event on, and reloads the list once a burst of them has ended. */
  handleEvent(event: ChatEvent): void {
    clearTimeout(this.#reload);
    this.#reload = setTimeout(() => void this.refreshList(true), SETTLE_MS);
    for (const listener of this.#listeners) listener(event);
  }

  reset(): void {
    this.#generation++;
    clearTimeout(this.#reload);
    this.openConversationId = null;
    this.list.set(EMPTY);
  }
}

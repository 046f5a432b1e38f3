import type { ApiClient } from '../../core/api-client';
import { createStore, type Store } from '../../core/store';
import { type CallHistoryEntry, type CallHistoryRow, mergeCalls, type TgCallRecord } from './rows';

const PER_PAGE = 50;

interface Page {
  data: readonly CallHistoryEntry[];
  meta: { page: number; last_page: number };
}

export interface CallHistoryState {
  rows: readonly CallHistoryRow[];
  /** Whether the first page of team calls has loaded. */
  first: 'awaited' | 'loaded' | 'failed';
}

export const fetchCallHistory = (api: Pick<ApiClient, 'get'>, page = 1): Promise<Page> =>
  api.get<Page>(`/api/calls/history?page=${page}&per_page=${PER_PAGE}`, { poll: true });

/** The data of the list of past calls. The list creates a new `CallHistory` each time it is opened. */
export class CallHistory {
  readonly state: Store<CallHistoryState> = createStore<CallHistoryState>({ rows: [], first: 'awaited' });
  #team: readonly CallHistoryEntry[] = [];
  #at: Page['meta'] = { page: 0, last_page: 1 };
  #asking = false;
  /** Whether the first page has loaded or failed. */
  #begun = false;
  #telegram: Readonly<Record<string, readonly TgCallRecord[]>> = {};

  constructor(private readonly api: Pick<ApiClient, 'get'>) {}

  /** Loads the next page of team calls. If that fails, the next `more()` tries the same page again. */
  async more(): Promise<void> {
    const { page, last_page } = this.#at;
    if (this.#asking || page >= last_page) return;
    this.#asking = true;
    if (page === 0) this.#publish('awaited');
    try {
      const { data, meta } = await fetchCallHistory(this.api, page + 1);
      // New calls since the last request push old entries onto the next page: skip those.
      const known = new Set(this.#team.map(({ id }) => id));
      this.#team = [...this.#team, ...data.filter(({ id }) => !known.has(id))];
      this.#at = meta;
      this.#begun = true;
      this.#publish('loaded');
    } catch {
      this.#begun = true;
      if (page === 0) this.#publish('failed');
    } finally {
      this.#asking = false;
    }
  }

  /** Replaces the calls of one Telegram account. */
  setTelegram(account: string, calls: readonly TgCallRecord[]): void {
    this.#telegram = { ...this.#telegram, [account]: calls };
    this.#publish();
  }

  /** Removes the calls of all other Telegram accounts. */
  keepTelegram(accounts: readonly string[]): void {
    this.#telegram = Object.fromEntries(Object.entries(this.#telegram).filter(([account]) => accounts.includes(account)));
    this.#publish();
  }

  #publish(first = this.state.get().first): void {
    // Leave out Telegram calls that are older than the loaded team calls: the next page would be inserted above them, outside the viewport.
    const { page, last_page } = this.#at;
    const oldest = page > 0 && page < last_page ? (this.#team.at(-1)?.started_at ?? 0) : 0;
    const telegram = this.#begun ? Object.values(this.#telegram).flat() : [];
    this.state.set({
      rows: mergeCalls(
        this.#team,
        telegram.filter(({ startedAt }) => startedAt >= oldest),
      ),
      first,
    });
  }
}

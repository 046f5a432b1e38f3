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
  /** The first page of team calls: not here yet, here, or not to be had. */
  first: 'awaited' | 'loaded' | 'failed';
}

export const fetchCallHistory = (api: Pick<ApiClient, 'get'>, page = 1): Promise<Page> =>
  api.get<Page>(`/api/calls/history?page=${page}&per_page=${PER_PAGE}`, { poll: true });

/** The calls that one visit of the list shows. Made anew for each. */
export class CallHistory {
  readonly state: Store<CallHistoryState> = createStore<CallHistoryState>({ rows: [], first: 'awaited' });
  #team: readonly CallHistoryEntry[] = [];
  #at: Page['meta'] = { page: 0, last_page: 1 };
  #asking = false;
  /** The first page has come or failed. */
  #begun = false;
  #telegram: Readonly<Record<string, readonly TgCallRecord[]>> = {};

  constructor(private readonly api: Pick<ApiClient, 'get'>) {}

  /** Loads the next page of team calls; a failed one is asked for again by the next call. */
  async more(): Promise<void> {
    const { page, last_page } = this.#at;
    if (this.#asking || page >= last_page) return;
    this.#asking = true;
    if (page === 0) this.#publish('awaited');
    try {
      const { data, meta } = await fetchCallHistory(this.api, page + 1);
      // A call that ended meanwhile pushes the last entries onto the next page.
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

  /** The calls of one Telegram account, in place of earlier ones. */
  setTelegram(account: string, calls: readonly TgCallRecord[]): void {
    this.#telegram = { ...this.#telegram, [account]: calls };
    this.#publish();
  }

  /** Forgets the calls of all other accounts. */
  keepTelegram(accounts: readonly string[]): void {
    this.#telegram = Object.fromEntries(Object.entries(this.#telegram).filter(([account]) => accounts.includes(account)));
    this.#publish();
  }

  #publish(first = this.state.get().first): void {
    // Older ones wait for their place: the next page would come to lie above them, unseen.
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

import { createStore, type Store } from '../../../core/store';
import type { ConversationReader } from '../../conversation/conversation-reader';
import { linksOf } from '../../messages/links';
import type { MessagePage, MessageRow } from '../../messages/records';
import type { SiteApi } from '../../site-api';

type Opener = Pick<ConversationReader, 'id' | 'openRows'>;
type Kind = 'image' | 'file';
export type SharedTab = Kind | 'link';

interface OpenedPage {
  rows: readonly MessageRow[];
  more: boolean;
  /** The id of the oldest message on this page. The next page begins there. */
  last: string | null;
}

async function openPage(api: SiteApi, conversation: Opener, parameters: Record<string, string | null>): Promise<OpenedPage> {
  const given = Object.entries(parameters).filter(([, value]) => value !== null);
  const query = given.map(([name, value]) => `${name}=${value}`).join('&');
  const path = `/api/conversations/${encodeURIComponent(conversation.id)}/messages${query && `?${query}`}`;
  const { messages, more } = await api.get<MessagePage>(path);
  const rows = (await conversation.openRows(messages)).filter(({ deleted, payload }) => !deleted && payload);
  const last = messages.reduce<string | null>((low, { id }) => (low === null || id < low ? id : low), null);
  return { rows, more, last };
}

/** One page of a chat's pictures or files. */
export async function sharedPage(api: SiteApi, conversation: Opener, kind: Kind, before: string | null = null) {
  const { rows: items, more, last } = await openPage(api, conversation, { kind, before });
  return { items, more, last };
}

/** The links in one page of a chat's messages, each once. */
export async function linksPage(api: SiteApi, conversation: Opener, before: string | null = null) {
  const { rows, more, last } = await openPage(api, conversation, { before });
  return { links: [...new Set(rows.flatMap(({ payload }) => linksOf(payload!)))], more, last };
}

export interface SharedContent {
  tab: SharedTab;
  items: readonly MessageRow[];
  links: readonly string[];
  more: boolean;
  loading: boolean;
  /** Whether a page has been loaded. Before that, an empty list doesn't mean that there is nothing. */
  known: boolean;
}

const empty = (tab: SharedTab): SharedContent => ({ tab, items: [], links: [], more: false, loading: true, known: false });

/** Most pages contain no link, so up to this many are loaded at once. */
const MAX_PAGES = 10;

/** Loads a chat's pictures, files or links, page by page. */
export class SharedLoads {
  readonly state: Store<SharedContent> = createStore(empty('image'));
  readonly #api: SiteApi;
  readonly #conversation: Opener;
  /** Changes with each selected tab: a page that arrives for an earlier tab is ignored. */
  #ticket = 0;
  #last: string | null = null;

  constructor(api: SiteApi, conversation: Opener) {
    this.#api = api;
    this.#conversation = conversation;
  }

  /** Selects a tab and loads its newest page. */
  select(tab: SharedTab): Promise<void> {
    this.#ticket++;
    this.#last = null;
    this.state.set(empty(tab));
    return this.#load();
  }

  /** Does nothing while a page is loading. */
  async loadMore(): Promise<void> {
    if (this.state.get().loading) return;
    this.state.set((old) => ({ ...old, loading: true }));
    await this.#load();
  }

  async #load(): Promise<void> {
    const ticket = this.#ticket;
    const size = () => this.state.get().items.length + this.state.get().links.length;
    const before = size();
    try {
      for (let pages = 0; pages < MAX_PAGES; pages++) {
        const page = await this.#next();
        if (ticket !== this.#ticket) return;
        this.#last = page.last;
        this.state.set((old) => ({
          ...old,
          items: [...old.items, ...page.items],
          links: [...new Set([...old.links, ...page.links])],
          known: true,
          more: page.more && page.last !== null,
        }));
        if (size() > before || !this.state.get().more) return;
      }
    } finally {
      if (ticket === this.#ticket) this.state.set((old) => ({ ...old, loading: false }));
    }
  }

  async #next() {
    const { tab } = this.state.get();
    if (tab === 'link') return { items: [], ...(await linksPage(this.#api, this.#conversation, this.#last)) };
    return { links: [], ...(await sharedPage(this.#api, this.#conversation, tab, this.#last)) };
  }
}

/** Fake Telegram accounts, held in memory. Tests reach them in the page as `telegram`. */
import { createObservable } from '../../mobile/src/core/store';
import type { TelegramServices } from '../../mobile/src/telegram/services';
import type { ChatStore, StoryRing, StoryStore, td, TgAccounts, TgAccountView, TgChatRow, TgFolder } from '../../mobile/src/tg-core';

const MINUTE = 60;
const now = () => Math.floor(Date.now() / 1000);

const chat = (account: string, id: number, title: string, rest: Partial<TgChatRow> = {}): TgChatRow => ({
  account,
  id,
  title,
  kind: 'private',
  photo: null,
  minithumbnail: null,
  order: String(1000 - id),
  pinned: false,
  time: now() - id * 7 * MINUTE,
  preview: { kind: 'text', text: `Hello from ${title}`, sender: null, outgoing: false },
  unread: 0,
  mentions: 0,
  markedUnread: false,
  muted: false,
  draft: null,
  outgoing: 'none',
  ...rest,
});

type ListStore = Pick<ChatStore, 'revision' | 'unread' | 'folders' | 'rows' | 'loadMore' | 'isComplete'>;
const folder = { id: 7, name: { text: { text: 'Family' } } } as TgFolder;

interface Listed {
  row: TgChatRow;
  list: 'main' | 'archive';
}

class MemoryChats implements ListStore {
  readonly revision = createObservable(0);
  readonly unread = createObservable({ total: 0, unmuted: 0 });
  readonly folders = createObservable<readonly TgFolder[]>([folder]);
  /** While this is set, every change fails, as it does without a connection. */
  refuses = false;
  isLoading = false;
  readonly #listed: Listed[];

  constructor(rows: readonly TgChatRow[]) {
    this.#listed = rows.map((row) => ({ row, list: 'main' }));
    this.#count();
  }

  rows(list: string): readonly TgChatRow[] {
    if (list === 'folder:7') return this.#listed.flatMap(({ row }) => (row.kind === 'private' ? row : []));
    return this.#listed.flatMap((one) => (one.list === list ? one.row : []));
  }
  loadMore = async (): Promise<boolean> => false;
  isComplete = (): boolean => !this.isLoading;

  change(id: number, part: Partial<TgChatRow>): void {
    const one = this.#listed.find(({ row }) => row.id === id)!;
    one.row = { ...one.row, ...part };
    this.#count();
  }
  #count(): void {
    const unread = this.#listed.flatMap(({ row, list }) => (list === 'main' && (row.unread > 0 || row.markedUnread) ? row : []));
    this.unread.set({ total: unread.length, unmuted: unread.filter(({ muted }) => !muted).length });
    this.revision.set((count) => count + 1);
  }
  async #try(change: () => void): Promise<void> {
    if (this.refuses) throw new Error('refused');
    change();
  }

  setPinned = (id: number, _list: string, pinned: boolean) => this.#try(() => this.change(id, { pinned }));
  setMuted = (id: number, seconds: number) => this.#try(() => this.change(id, { muted: seconds > 0 }));
  setArchived = (id: number, archived: boolean) =>
    this.#try(() => {
      this.#listed.find(({ row }) => row.id === id)!.list = archived ? 'archive' : 'main';
      this.#count();
    });
  markRead = (id: number) => this.#try(() => this.change(id, { unread: 0, markedUnread: false }));
  markUnread = (id: number) => this.#try(() => this.change(id, { markedUnread: true }));
}

const people = new Map<number, Partial<td.user>>([
  [1, { first_name: 'Éva', last_name: 'Nagy', phone_number: '36205550101' }],
  [2, { first_name: 'Zoe', phone_number: '447005550102' }],
  [3, { first_name: 'Ewan', last_name: "O'Neill", phone_number: '353205550103' }],
  [4, {}],
]);

interface Asked {
  '@type': string;
  user_id?: number;
}
const answers: Record<string, (request: Asked) => Record<string, unknown>> = {
  getContacts: () => ({ user_ids: [2, 4, 3, 1] }),
  getUser: ({ user_id: id }) => ({ ...people.get(id!) }),
  createPrivateChat: ({ user_id: id }) => ({ id }),
};

const rings: readonly StoryRing[] = [
  { chatId: 11, title: '👨‍👩‍👧 Family', own: false, unread: true, maxRead: 0, stories: [], order: 2 },
  { chatId: 12, title: 'Zoe', own: false, unread: false, maxRead: 0, stories: [], order: 1 },
];
const stories: Pick<StoryStore, 'rings' | 'load'> = {
  rings: createObservable<readonly StoryRing[]>([]),
  load: async () => stories.rings.set(rings),
};

const account = (key: string, isReady: boolean, rows: readonly TgChatRow[]) => ({
  key,
  isReady,
  client: { invoke: async (request: Asked) => answers[request['@type']]!(request) },
  core: { users: new Map([...people].slice(0, 2)) },
  chats: new MemoryChats(rows),
  feature: <T>(): T => stories as T,
});

const ann = account('ann1', true, [
  chat('ann1', 1, 'Éva Nagy', { unread: 3, pinned: true }),
  chat('ann1', 2, 'Weekend hikers', {
    kind: 'supergroup',
    unread: 1240,
    mentions: 1,
    muted: true,
    preview: { kind: 'photo', text: 'The lake', sender: 'Zoe', outgoing: false },
  }),
  chat('ann1', 3, 'Zoe', { outgoing: 'read', preview: { kind: 'voice', text: '', sender: null, outgoing: true } }),
  chat('ann1', 4, 'Secret Éva', { kind: 'secret', draft: 'Shall we…' }),
  chat('ann1', 5, 'City news', { kind: 'channel', markedUnread: true }),
]);
const ben = account('ben2', false, []);

const views = createObservable<readonly TgAccountView[]>([
  { key: 'ann1', userId: 1, name: 'Ann Lee', phone: '447005550100', step: 'ready' },
  { key: 'ben2', userId: null, name: '', phone: '447005550199', step: 'code' },
]);
const open = [ann, ben];
const accounts = {
  views,
  get: (key: string) => open.find((one) => one.key === key),
  ready: () => open.filter(({ isReady }) => isReady),
  switchTo: (key: string) => void (telegram.active = key),
} as unknown as TgAccounts;

export const telegram = {
  ann: ann.chats,
  active: '',
  /** Removes the account from this computer. */
  remove(key: string): void {
    open.splice(
      open.findIndex((one) => one.key === key),
      1,
    );
    views.set((old) => old.filter((view) => view.key !== key));
  },
};
export const createTelegramServices = (): TelegramServices => {
  Object.assign(globalThis, { telegram });
  return { availability: { ok: false, reason: 'no_module' }, hub: null, accounts };
};

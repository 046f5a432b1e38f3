import type { ApiClient } from '../../../../core/api-client';
import { createStore, type Store } from '../../../../core/store';
import { t, type TextKey } from '../../../../i18n';

export interface AlertRow {
  id: string;
  type: string;
  read: boolean;
  /** The text of a system message. */
  body: string | null;
  created_at: number;
  actor: { id: number; name: string } | null;
  conversation_id: string | null;
}

interface NotificationsPage {
  data: readonly AlertRow[];
  unread: number;
  meta: { page: number; last_page: number };
}

export interface NotificationsState {
  rows: readonly AlertRow[];
  /** The unread alerts of all pages. */
  unread: number;
  /** The last page that was loaded; 0 before the first. */
  page: number;
  lastPage: number;
  loading: boolean;
}

/** The site's alerts for this user, a page at a time. */
export class NotificationsService {
  readonly state: Store<NotificationsState> = createStore<NotificationsState>({
    rows: [],
    unread: 0,
    page: 0,
    lastPage: 1,
    loading: false,
  });
  readonly #api: Pick<ApiClient, 'get' | 'post'>;

  constructor(api: Pick<ApiClient, 'get' | 'post'>) {
    this.#api = api;
  }

  /** Loads the next page, or the first one again, and marks its alerts as read. */
  async load(reset = false): Promise<void> {
    const { loading, page, lastPage } = this.state.get();
    if (loading || (!reset && page >= lastPage)) return;
    this.#change({ loading: true });
    const wanted = reset ? 1 : page + 1;
    const answer = await this.#api.get<NotificationsPage>(`/api/notifications?page=${wanted}&per_page=25`).catch((failure: unknown) => {
      this.#change({ loading: false });
      throw failure;
    });
    const { data, unread, meta } = answer;
    const old = reset ? [] : this.state.get().rows;
    const known = new Set(old.map(({ id }) => id));
    // New alerts move older ones to the next page, so some may be loaded already.
    const rows = [...old, ...data.filter(({ id }) => !known.has(id))];
    this.state.set({ rows, unread, page: meta.page, lastPage: meta.last_page, loading: false });
    await this.markRead(data.filter(({ read }) => !read).map(({ id }) => id));
  }

  /** Null stands for all alerts. The rows stay highlighted, since the user sees them for the first time. */
  async markRead(ids: readonly string[] | null): Promise<void> {
    if (ids?.length === 0) return;
    await this.#api.post('/api/notifications/read', ids ? { ids } : {});
    this.#change({ unread: ids ? Math.max(0, this.state.get().unread - ids.length) : 0 });
  }

  #change(part: Partial<NotificationsState>) {
    this.state.set((old) => ({ ...old, ...part }));
  }
}

export const SYSTEM_MESSAGE = 'system.message';

const TITLES: Readonly<Record<string, TextKey>> = {
  'secret.received': 'alert_secret_received',
  'secret.opened': 'alert_secret_opened',
  'secret.deleted': 'alert_secret_deleted',
  'secret.locked': 'alert_secret_locked',
  'secret.lost': 'alert_secret_lost',
  'chat.mention': 'alert_chat_mention',
  'chat.scheduled_failed': 'alert_chat_scheduled_failed',
  'chat.scheduled_topic': 'alert_chat_scheduled_topic',
  'chat.added': 'alert_chat_added',
  'call.missed': 'alert_call_missed',
  'account.email_changed': 'alert_account_email_changed',
  [SYSTEM_MESSAGE]: 'alerts_system_title',
};

export const isSystemMessage = ({ type }: Pick<AlertRow, 'type'>): boolean => type === SYSTEM_MESSAGE;

export const alertTitle = ({ type, actor }: Pick<AlertRow, 'type' | 'actor'>): string =>
  t(Object.hasOwn(TITLES, type) ? TITLES[type]! : 'alert_unknown', { name: actor?.name || t('alerts_someone') });

export type AlertTarget =
  | { kind: 'system'; row: AlertRow }
  | { kind: 'chat'; conversationId: string }
  | { kind: 'direct'; userId: number }
  | null;

/** Where an alert leads to. */
export function alertTarget(row: AlertRow): AlertTarget {
  if (isSystemMessage(row)) return { kind: 'system', row };
  if (row.conversation_id) return { kind: 'chat', conversationId: row.conversation_id };
  return row.actor && { kind: 'direct', userId: row.actor.id };
}

const characters = new Intl.Segmenter(undefined, { granularity: 'grapheme' });

/** Cuts a text to at most `limit` characters, but never inside an emoji. */
function cut(text: string, limit: number): string {
  if (text.length <= limit) return text;
  // Segment the text only at the limit: segmenting all of a long text would be slow.
  return text.slice(0, characters.segment(text).containing(limit)!.index);
}

export const systemMessageText = (text: string | null | undefined, limit = 4000): string =>
  cut((text ?? '').replace(/\r\n?/g, '\n').trim(), limit);

/** The first lines of a system message. */
export function systemMessagePreview(text: string | null | undefined, lines = 3, limit = 240): string {
  const whole = systemMessageText(text).split('\n');
  const shown = whole.slice(0, lines).join('\n');
  const short = cut(shown, limit);
  if (short === shown && whole.length <= lines) return shown;
  return `${short === shown ? short : short.trimEnd()}…`;
}

import type { Observable } from '../core/store';
import { isTextKey, t } from '../i18n';

/** The most Telegram accounts of one person. */
export const MAX_ACCOUNTS = 3;
/** Seconds that mute a chat without an end. */
export const MUTE_FOREVER = 2_147_483_647;

/** "main", "archive" or "folder:" with the folder's id. */
export type TgList = string;

/** A message in one line. */
export interface TgPreview {
  kind: string;
  text: string;
  /** Who wrote it, where that isn't clear by itself. */
  sender: string | null;
  outgoing: boolean;
}

export type TgChatKind = 'saved' | 'bot' | 'private' | 'secret' | 'group' | 'supergroup' | 'channel';

export interface TgChatRow {
  account: string;
  id: number;
  title: string;
  kind: TgChatKind;
  photo: number | null;
  /** A tiny JPEG in base64. */
  minithumbnail: string | null;
  order: string;
  pinned: boolean;
  /** Seconds since 1970; 0 for a chat without messages. */
  time: number;
  preview: TgPreview | null;
  unread: number;
  mentions: number;
  markedUnread: boolean;
  muted: boolean;
  draft: string | null;
  outgoing: 'none' | 'pending' | 'failed' | 'read' | 'sent';
}

export interface TgFolder {
  id: number;
  name: { text: { text: string } };
}

export interface TgUser {
  id?: number;
  first_name?: string;
  last_name?: string;
  phone_number?: string;
}

/** The chats of one account. */
export interface ChatStore {
  /** Raised whenever rows may have changed. */
  revision: Observable<number>;
  unread: Observable<{ total: number; unmuted: number }>;
  folders: Observable<readonly TgFolder[]>;
  rows(list: TgList): readonly TgChatRow[];
  /** False once the list is complete. */
  loadMore(list: TgList, limit?: number): Promise<boolean>;
  setPinned(chat: number, list: TgList, pinned: boolean): Promise<unknown>;
  setMuted(chat: number, seconds: number): Promise<unknown>;
  setArchived(chat: number, archived: boolean): Promise<unknown>;
  markRead(chat: number): Promise<unknown>;
  markUnread(chat: number): Promise<unknown>;
}

export interface TdRequest {
  '@type': string;
  [field: string]: unknown;
}

export interface TgAccount {
  key: string;
  isReady: boolean;
  client: { invoke(request: TdRequest): Promise<Record<string, unknown>> };
  core: { users: Pick<ReadonlyMap<number, TgUser>, 'get'> };
  chats: ChatStore;
  /** The account's one object of this name, made at the first call. */
  feature<T>(name: string, make: (account: TgAccount) => T): T;
}

export interface TgAccountView {
  key: string;
  userId: number | null;
  name: string;
  phone: string;
  /** How far the sign-in is: "ready" at its end. */
  step: string;
}

export interface TgAccounts {
  views: Observable<readonly TgAccountView[]>;
  get(key: string): TgAccount | undefined;
  ready(): readonly TgAccount[];
  /** Makes a known account the active one. */
  switchTo(key: string): void;
}

export const userName = (user: TgUser | null | undefined): string => [user?.first_name, user?.last_name].filter(Boolean).join(' ');

/** The line that stands for a message in lists and notices. */
export function previewText(preview: TgPreview | null): string {
  if (!preview) return '';
  const key = `tg_preview_${preview.kind}`;
  const label = preview.kind !== 'text' && isTextKey(key) ? t(key) : '';
  const body = [label, preview.text].filter(Boolean).join(' · ');
  const who = preview.outgoing ? t('tg_list_you') : preview.sender;
  return who ? `${who}: ${body}` : body;
}

import type { Observable } from '../core/store';
import { t } from '../i18n';

/** The most Instagram accounts of one person. */
export const MAX_IG_ACCOUNTS = 3;

export interface IgPeer {
  id: string;
  username: string;
  name: string;
  avatar: string | null;
}

export interface IgDirectThread {
  id: string;
  account: string;
  title: string;
  peers: readonly IgPeer[];
  /** Milliseconds since 1970. */
  lastAt: number;
  preview: string;
  previewKind: 'none' | 'text' | 'image' | 'video' | 'audio' | 'share' | 'story' | 'unsupported';
  previewOutgoing: boolean;
  /** 1 or 0: a thread counts once, however much is new in it. */
  unread: number;
  lastInboundAt: number | null;
  group: boolean;
}

export interface IgAccount {
  key: string;
  kind: 'business' | 'personal';
  igId: string;
  username: string;
  name: string;
  avatar: string | null;
}

export interface IgAccountStore {
  threads: Observable<readonly IgDirectThread[]>;
  unread: Observable<number>;
  /** "reconnect" once Instagram no longer takes the account's sign-in. */
  state: Observable<'ready' | 'reconnect'>;
}

/** An open account. */
export interface IgSession {
  account: IgAccount;
  store: IgAccountStore;
}

export interface IgAccounts {
  views: Observable<readonly IgAccount[]>;
  get(key: string): IgSession | undefined;
  all(): readonly IgSession[];
}

/** The line that stands for a thread's last message in lists and notices. */
export function igPreviewText({ preview, previewKind, previewOutgoing }: IgDirectThread): string {
  if (previewKind === 'none') return '';
  const text = previewKind === 'text' ? preview : t(`ig_preview_${previewKind}`);
  return text && previewOutgoing ? t('ig_preview_you', { text }) : text;
}

import type { B64, CallOutcome, Id, MessageKind, Role, Seconds, SealedKey, SecretEnd } from './state';

/** The types in this file are the site's responses, as clients read them. */
export interface SessionUser {
  id: number;
  name: string;
  login: string;
  email: string;
  locale: 'en' | 'uk';
  show_online: boolean;
}

export interface LastMessage {
  deleted: boolean;
  kind: MessageKind;
  sender_id: number | null;
  mine: boolean;
  names: Record<string, string>;
  epoch: number;
  ciphertext: B64 | null;
  nonce: B64 | null;
  topic: { icon: string; title: string } | null;
  created_at: Seconds;
}

export interface ConversationRow {
  id: Id;
  type: 'direct' | 'group';
  saved: boolean;
  title: string | null;
  photo: number | null;
  peer: { id: number; name: string; login: string; public_key: B64 | null } | null;
  epoch: number;
  keys: SealedKey[];
  forum: boolean;
  pinned: boolean;
  archived: boolean;
  muted_until: Seconds | null;
  unread: number;
  unread_quiet: number;
  last_at: Seconds | null;
  last: LastMessage | null;
}

export interface MessageRow {
  id: Id;
  sender_id: number | null;
  kind: MessageKind;
  deleted: boolean;
  epoch: number;
  ciphertext: B64 | null;
  nonce: B64 | null;
  created_at: Seconds;
  edited: boolean;
  edited_at: Seconds | null;
  expires_at: Seconds | null;
  reply_to: Id | null;
  thread_root_id: Id | null;
  topic_id: Id | null;
  reactions: { emoji: string; count: number; mine: boolean }[];
  thread: { count: number; last_at: Seconds | null } | null;
  poll?: { counts: Record<string, number>; voters: number; mine: number[]; closed: boolean };
  system: { outcome: string; seconds: number; video: boolean } | null;
  secret: SecretCard | null;
  recipients: { opened: boolean }[];
}

/** A one-time secret as one user sees it. */
export interface SecretCard {
  id: Id;
  state: 'active' | 'expired' | 'locked' | 'ended';
  direction: 'in' | 'out';
  openable: boolean;
  first_opened_at: Seconds | null;
  expires_at: Seconds;
  end_reason: SecretEnd | null;
  ended_by: 'me' | 'other' | null;
}

export interface MessagePage {
  messages: MessageRow[];
  more: boolean;
  read_by: Record<string, Id | null>;
  pinned?: MessageRow | null;
  root?: MessageRow;
}

export interface Member {
  id: number;
  name: string;
  login: string;
  public_key: B64 | null;
  online: boolean;
  last_seen_at: Seconds | null;
  seen_hidden: boolean;
  active: boolean;
  member_role: Role;
  joined_at: Seconds;
}

export interface ConversationDetail {
  id: Id;
  type: 'direct' | 'group';
  saved: boolean;
  title: string | null;
  photo: number | null;
  epoch: number;
  keys: SealedKey[];
  role: Role;
  forum: boolean;
  pinned: boolean;
  archived: boolean;
  muted_until: Seconds | null;
  pinned_message: MessageRow | null;
  timer: number | null;
  timers: number[];
  members: Member[];
}

export interface TopicsAnswer {
  forum: boolean;
  icons: string[];
  general: { unread: number; mentions: number; last: LastMessage | null };
  topics: {
    id: Id;
    title: string;
    icon: string;
    created_by: number | null;
    closed: boolean;
    pinned_order: number | null;
    last_message_at: Seconds | null;
    created_at: Seconds;
    unread: number;
    mentions: number;
    muted_until: Seconds | null;
    last: LastMessage | null;
  }[];
}

export interface ScheduledRow {
  id: Id;
  send_at: Seconds;
  failed: boolean;
  silent: boolean;
  topic_id: Id | null;
  thread_root_id: Id | null;
  reply_to: Id | null;
  epoch: number;
  ciphertext: B64;
  nonce: B64;
}

export interface ServerCall {
  id: Id;
  conversation_id: Id;
  epoch: number;
  state: 'ringing' | 'active' | 'ended';
  outcome: CallOutcome | null;
  outgoing: boolean;
  video: boolean;
  peer: { id: number | null; name: string | null };
  ice_servers: { urls: string | string[]; username?: string; credential?: string }[];
}

export interface ServerGroupCall {
  id: Id;
  conversation_id: Id;
  epoch: number;
  members: { id: number; hand: boolean }[];
  created_at: Seconds;
}

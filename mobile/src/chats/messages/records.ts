import type { MessagePayload } from '../../crypto';

// The site's records of team chats, as its answers bring them. Ids of conversations, messages and topics are ULIDs:
// later ones compare greater as text. Times are seconds since 1970.

/** The signed-in user's copy of a chat key. */
export interface SealedKey {
  epoch: number;
  sealed_key: string;
}

export type MessageKind = 'text' | 'file' | 'image' | 'poll' | 'secret' | 'system' | 'call';

export interface LastMessage {
  deleted: boolean;
  kind: MessageKind;
  sender_id: number | null;
  mine: boolean;
  /** Sender id as text to name. */
  names: Readonly<Record<string, string>>;
  epoch: number;
  ciphertext: string | null;
  nonce: string | null;
  topic: { icon: string; title: string } | null;
  created_at: number;
}

export interface ConversationRow {
  id: string;
  type: 'direct' | 'group';
  /** The user's own saved messages. */
  saved: boolean;
  title: string | null;
  photo: number | null;
  peer: { id: number; name: string; login: string; public_key: string | null } | null;
  /** 0 while the chat has no key yet. */
  epoch: number;
  keys: readonly SealedKey[];
  forum: boolean;
  pinned: boolean;
  archived: boolean;
  muted_until: number | null;
  unread: number;
  /** Of the unread ones, those sent without sound. */
  unread_quiet?: number;
  last_at: number | null;
  last: LastMessage | null;
}

export type Role = 'owner' | 'admin' | 'member';

export interface Member {
  id: number;
  name: string;
  login: string;
  public_key: string | null;
  online: boolean;
  last_seen_at: number | null;
  seen_hidden: boolean;
  active: boolean;
  member_role: Role;
  joined_at?: number;
}

export interface ConversationDetail {
  id: string;
  type: 'direct' | 'group';
  saved: boolean;
  title: string | null;
  photo: number | null;
  epoch: number;
  keys: readonly SealedKey[];
  /** The signed-in user's own. */
  role: Role;
  forum: boolean;
  pinned: boolean;
  archived: boolean;
  muted_until: number | null;
  pinned_message: SealedMessage | null;
  /** Seconds after which new messages delete themselves, and those on offer. */
  timer: number | null;
  timers: readonly number[];
  members: readonly Member[];
}

export interface PollState {
  /** Option index as text to votes. */
  counts: Readonly<Record<string, number>>;
  voters: number;
  mine: readonly number[];
  closed: boolean;
}

export interface Reaction {
  emoji: string;
  count: number;
  mine: boolean;
}

/** A one-time secret as the signed-in user stands to it. */
export interface SecretCard {
  id: string;
  state: 'active' | 'expired' | 'locked' | 'ended';
  direction: 'in' | 'out';
  openable: boolean;
  first_opened_at: number | null;
  expires_at: number;
  end_reason: string | null;
  ended_by: 'me' | 'other' | null;
}

/** A message as the site sends it. */
export interface SealedMessage {
  id: string;
  /** Null for what the site wrote itself. */
  sender_id: number | null;
  kind: MessageKind;
  deleted: boolean;
  epoch: number;
  ciphertext: string | null;
  nonce: string | null;
  created_at: number;
  edited: boolean;
  edited_at: number | null;
  expires_at: number | null;
  reply_to: string | null;
  thread_root_id: string | null;
  topic_id: string | null;
  reactions: readonly Reaction[];
  poll?: PollState;
  /** On the root of a thread with replies. */
  thread: { count: number; last_at: number | null } | null;
  system: { outcome: string; seconds: number; video: boolean } | null;
  secret: SecretCard | null;
  recipients: readonly { opened: boolean }[];
}

/** A message as the page shows it. */
export interface MessageRow extends SealedMessage {
  /** Null when there is none, or none that opens here. */
  payload: MessagePayload | null;
  /** Only on an own message that the chat itself doesn't show yet. */
  onItsWay?: 'pending' | 'sent';
}

export interface MessagePage {
  messages: readonly SealedMessage[];
  /** Older rows exist beyond this page. */
  more: boolean;
  /** Member id as text to the newest message that member has read. */
  read_by?: Readonly<Record<string, string | null>>;
  pinned?: SealedMessage | null;
  /** The first message of the thread asked for. */
  root?: SealedMessage;
}

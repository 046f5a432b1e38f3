import type { MessagePayload } from '../../crypto';

// The records of team chats in the site's responses. Ids of conversations, messages and topics are ULIDs: as text, a later id is greater.
// Times are in seconds since 1970.

/** A chat key, encrypted for the signed-in user. */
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
  /** The name of each sender, by user id. */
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
  /** Whether this is the user's chat for saved messages. */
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
  /** The number of unread messages that were sent without sound. */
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
  /** The signed-in user's role. */
  role: Role;
  forum: boolean;
  pinned: boolean;
  archived: boolean;
  muted_until: number | null;
  pinned_message: SealedMessage | null;
  /** After how many seconds new messages are deleted, or null. `timers` are the offered values. */
  timer: number | null;
  timers: readonly number[];
  members: readonly Member[];
}

export interface PollState {
  /** The number of votes for each option, by its index. */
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

/** A one-time secret from the signed-in user's point of view. */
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
  /** Null if the site created the message itself. */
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
  /** Set on the first message of a thread that has replies. */
  thread: { count: number; last_at: number | null } | null;
  system: { outcome: string; seconds: number; video: boolean } | null;
  secret: SecretCard | null;
  recipients: readonly { opened: boolean }[];
}

/** A message after decryption. */
export interface MessageRow extends SealedMessage {
  /** Null if the message has no content, or can't be decrypted on this device. */
  payload: MessagePayload | null;
  /** Set only on the user's outgoing messages, which the chat itself doesn't contain yet. */
  onItsWay?: 'pending' | 'sent';
}

export interface MessagePage {
  messages: readonly SealedMessage[];
  /** Older rows exist beyond this page. */
  more: boolean;
  /** The newest message that each member has read, by member id. */
  read_by?: Readonly<Record<string, string | null>>;
  pinned?: SealedMessage | null;
  /** The first message of the requested thread. */
  root?: SealedMessage;
}

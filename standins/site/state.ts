import { randomBytes, scryptSync } from 'node:crypto';

/** 26 characters in lower case that increase with time: see `createIds`. */
export type Id = string;
/** Whole seconds since 1970. */
export type Seconds = number;
/** Standard base64 with padding. */
export type B64 = string;

export type Role = 'owner' | 'admin' | 'member';
export type MessageKind = 'text' | 'file' | 'image' | 'poll' | 'secret' | 'system' | 'call';

/** A user's key pair as the site stores it. The secret key is encrypted with the password. */
export interface UserKeyRecord {
  public_key: B64;
  wrapped_secret_key: B64;
  key_nonce: B64;
  key_salt: B64;
  key_opslimit: number;
  key_memlimit: number;
  key_pwnorm: 0 | 1;
}

export interface SealedKey {
  epoch: number;
  sealed_key: B64;
}

export interface Folder {
  id: number;
  name: string;
  conversation_ids: Id[];
}

export interface AlertRecord {
  id: Id;
  type: string;
  read: boolean;
  body: string | null;
  created_at: Seconds;
  /** The user who caused it. */
  actor: number | null;
  conversation_id: Id | null;
}

export interface User {
  id: number;
  login: string;
  email: string;
  name: string;
  /** Text beside the login in the directory, such as "Accounting". */
  role: string;
  locale: 'en' | 'uk';
  show_online: boolean;
  /** Made by `hashPassword`. */
  password: string;
  password_expired: boolean;
  activated: boolean;
  disabled: boolean;
  /** A closed account stays stored, because devices ask the site whose data to delete. */
  closed: boolean;
  /** `secret` in base32; `last_step` is the newest 30-second step whose code was used. */
  second_factor: { secret: string; confirmed: boolean; last_step: number } | null;
  /** SHA-256 in hexadecimal of each unused code without white space. */
  recovery_codes: string[];
  key: UserKeyRecord | null;
  avatar: number | null;
  last_seen_at: Seconds | null;
  folders: Folder[];
  /** Oldest first. */
  alerts: AlertRecord[];
}

export interface SessionRecord {
  /** The public id in lists of sessions, never the cookie. */
  id: string;
  csrf: string;
  user: number | null;
  step: 'none' | 'password' | 'signed_in';
  /** When the current step began. */
  step_at: Seconds;
  /** Time of a sign-in by password; null for one by device token. */
  password_at: Seconds | null;
  /** Time of the last request by the user. The app's background requests don't count. */
  used_at: Seconds;
  agent: string;
  device: number | null;
  wrong_codes: number;
}

export interface TrustedDeviceRecord {
  id: number;
  user: number;
  name: string;
  token_hash: string;
  used_at: Seconds;
}

/** Where a read mark or a pin belongs: a topic's id, or `general` for a chat without topics and for a forum's general topic. */
export type Place = 'general' | Id;

export interface Membership {
  role: Role;
  joined_at: Seconds;
  /** The chat's keys, each encrypted for this member. */
  keys: SealedKey[];
  read: Map<Place, Id>;
  muted_until: Seconds | null;
  pinned: boolean;
  archived: boolean;
  /** Hidden from the member's chat list until the next message. */
  hidden: boolean;
  /** Messages up to this one are no longer returned to this member. */
  cleared_to: Id | null;
}

export interface Topic {
  id: Id;
  title: string;
  icon: string;
  created_by: number | null;
  created_at: Seconds;
  closed: boolean;
  pinned_order: number | null;
  muted: Map<number, Seconds>;
}

export interface Message {
  id: Id;
  /** Null for messages of the site itself. */
  sender_id: number | null;
  kind: MessageKind;
  deleted: boolean;
  epoch: number;
  ciphertext: B64 | null;
  nonce: B64 | null;
  created_at: Seconds;
  edited_at: Seconds | null;
  expires_at: Seconds | null;
  reply_to: Id | null;
  thread_root_id: Id | null;
  topic_id: Id | null;
  silent: boolean;
  mentions: number[];
  /** In the order of first use. */
  reactions: { emoji: string; users: number[] }[];
  /** Only on polls. */
  poll: { votes: Map<number, number[]>; closed: boolean } | null;
  /** Only on messages about calls. */
  system: { outcome: string; seconds: number; video: boolean } | null;
  /** The encrypted file of kinds `file` and `image`. */
  stream: Uint8Array | null;
  /** Only on one-time secrets: the ids of the copies, one for each recipient. */
  copies: Id[] | null;
}

/** One recipient's copy of a one-time secret. */
export interface SecretCopy {
  id: Id;
  sender: number;
  recipient: number;
  /** The chat, and the secret's message in it. Null if the secret wasn't sent in a chat. */
  chat: Id | null;
  line: Id | null;
  /** The contents, encrypted with the password. Null once they are erased. */
  envelope: SecretEnvelope | null;
  stream: Uint8Array | null;
  claim_hash: string;
  key_for_recipient: B64;
  key_for_sender: B64;
  wrong_passwords: number;
  state: 'active' | 'expired' | 'locked' | 'ended';
  first_opened_at: Seconds | null;
  expires_at: Seconds;
  end_reason: SecretEnd | null;
  ended_by: number | null;
}

export type SecretEnd = 'deleted' | 'recipient_key_reset' | 'account_disabled';

export interface SecretEnvelope {
  ciphertext: B64;
  nonce: B64;
  salt: B64;
  opslimit: number;
  memlimit: number;
  pwnorm: 0 | 1;
  /** 4 for a text, 5 for a file. */
  v: 4 | 5;
}

export interface ScheduledMessage {
  id: Id;
  sender_id: number;
  send_at: Seconds;
  failed: boolean;
  kind: 'text' | 'poll';
  epoch: number;
  ciphertext: B64;
  nonce: B64;
  reply_to: Id | null;
  thread_root_id: Id | null;
  also_to_chat: boolean;
  topic_id: Id | null;
  silent: boolean;
  mentions: number[];
}

export interface Conversation {
  id: Id;
  type: 'direct' | 'group';
  /** The chat of one person with themselves. */
  saved: boolean;
  title: string | null;
  photo: number | null;
  created_at: Seconds;
  /** The current key epoch; 0 = no key yet, so nobody can post. */
  epoch: number;
  timer: number | null;
  forum: boolean;
  members: Map<number, Membership>;
  topics: Map<Id, Topic>;
  pins: Map<Place, Id>;
  /** Sorted by id, oldest first. */
  messages: Message[];
  scheduled: ScheduledMessage[];
}

/** An attempt to connect an Instagram account. */
export interface InstagramAttempt {
  user: number;
  public_key: B64;
  created_at: Seconds;
  /** The account's token, encrypted with `public_key`. Null until the user has finished in the browser. */
  sealed: B64 | null;
  failure: InstagramFailure | null;
}

export type InstagramFailure = 'instagram_denied' | 'instagram_taken' | 'instagram_limit' | 'instagram_failed';

/** A file that waits for Instagram to fetch it. */
export interface WaitingMedia {
  user: number;
  type: string;
  bytes: Uint8Array;
  created_at: Seconds;
}

/** A call of two people. */
export interface CallRecord {
  id: Id;
  conversation: Id;
  /** The chat's epoch when the call was placed. */
  epoch: number;
  caller: number;
  callee: number;
  video: boolean;
  state: 'ringing' | 'active' | 'ended';
  outcome: CallOutcome | null;
  started_at: Seconds;
  accepted_at: Seconds | null;
  ended_at: Seconds | null;
  /** Time of the last request for this call from either side. */
  used_at: Seconds;
  /** Encrypted signals between the two sides. Ids count up from 1. */
  batches: { id: number; ciphertext: B64; nonce: B64 }[];
}

export type CallOutcome = 'answered' | 'busy' | 'declined' | 'missed' | 'cancelled' | 'failed';

/** A group's running call. It ends when the last member leaves. */
export interface GroupCallRecord {
  id: Id;
  conversation: Id;
  /** The chat's epoch when the call began. */
  epoch: number;
  created_at: Seconds;
  started_by: number;
  /** By user, not by device. `stayed_at` is the time of the last `stay` request. */
  members: Map<number, { hand: boolean; stayed_at: Seconds }>;
  took_part: number[];
}

/** An entry in a user's call history. */
export interface PastCall {
  id: Id;
  user: number;
  chat_id: Id;
  kind: 'voice' | 'video' | 'group';
  direction: 'in' | 'out';
  status: 'answered' | 'declined' | 'missed' | 'failed';
  started_at: Seconds;
  duration_s: number | null;
}

/** Everything that the site stores. Use only maps, plain objects and bytes: the whole value is serialized to a file. */
export interface State {
  users: Map<number, User>;
  /** JPEG bytes by avatar id. Ids are never used again, because clients cache pictures without a time limit. */
  avatars: Map<number, Uint8Array>;
  /** By the SHA-256 of the cookie, in hexadecimal. */
  sessions: Map<string, SessionRecord>;
  devices: Map<number, TrustedDeviceRecord>;
  device_marks: { mark: string; user: number; revoked: boolean }[];
  conversations: Map<Id, Conversation>;
  secrets: Map<Id, SecretCopy>;
  /** By the OAuth parameter `state`. */
  instagram_attempts: Map<string, InstagramAttempt>;
  /** Who has connected which Instagram account. Tokens are never stored. */
  instagram_links: Map<string, { user: number }>;
  instagram_media: Map<string, WaitingMedia>;
  calls: Map<Id, CallRecord>;
  group_calls: Map<Id, GroupCallRecord>;
  /** Oldest first. */
  past_calls: PastCall[];
  /** The last number used as an id. Users, avatars, devices and folders share this counter. */
  last_number: number;
}

export const emptyState = (): State => ({
  users: new Map(),
  avatars: new Map(),
  sessions: new Map(),
  devices: new Map(),
  device_marks: [],
  conversations: new Map(),
  secrets: new Map(),
  instagram_attempts: new Map(),
  instagram_links: new Map(),
  instagram_media: new Map(),
  calls: new Map(),
  group_calls: new Map(),
  past_calls: [],
  last_number: 0,
});

export function hashPassword(password: string, salt = randomBytes(16)): string {
  return `${salt.toString('base64')}:${scryptSync(password, salt, 32).toString('base64')}`;
}

/** Adds an activated user. Give the `id` if there is a key record, which is bound to its owner's id. */
export function addUser(
  state: State,
  { password, ...given }: Partial<Omit<User, 'password'>> & Pick<User, 'login' | 'name'> & { password: string },
): User {
  const id = given.id ?? state.last_number + 1;
  state.last_number = Math.max(state.last_number, id);
  const user: User = {
    id,
    email: `${given.login}@tessarine.example`,
    role: '',
    locale: 'en',
    show_online: true,
    password: hashPassword(password),
    password_expired: false,
    activated: true,
    disabled: false,
    closed: false,
    second_factor: null,
    recovery_codes: [],
    key: null,
    avatar: null,
    last_seen_at: null,
    folders: [],
    alerts: [],
    ...given,
  };
  state.users.set(id, user);
  return user;
}

export const newMembership = (given: Partial<Membership> & Pick<Membership, 'joined_at'>): Membership => ({
  role: 'member',
  keys: [],
  read: new Map(),
  muted_until: null,
  pinned: false,
  archived: false,
  hidden: false,
  cleared_to: null,
  ...given,
});

/** Adds a conversation at epoch 1; `members` come from `newMembership`, each with its sealed key. */
export function addConversation(
  state: State,
  given: Partial<Conversation> & Pick<Conversation, 'id' | 'type' | 'created_at' | 'members'>,
): Conversation {
  const conversation: Conversation = {
    saved: false,
    title: null,
    photo: null,
    epoch: 1,
    timer: null,
    forum: false,
    topics: new Map(),
    pins: new Map(),
    messages: [],
    scheduled: [],
    ...given,
  };
  state.conversations.set(conversation.id, conversation);
  return conversation;
}

/** Creates a message for `conversation.messages`, which must stay sorted by id. */
export const newMessage = (given: Partial<Message> & Pick<Message, 'id' | 'sender_id' | 'created_at'>): Message => ({
  kind: 'text',
  deleted: false,
  epoch: 0,
  ciphertext: null,
  nonce: null,
  edited_at: null,
  expires_at: null,
  reply_to: null,
  thread_root_id: null,
  topic_id: null,
  silent: false,
  mentions: [],
  reactions: [],
  poll: given.kind === 'poll' ? { votes: new Map(), closed: false } : null,
  system: null,
  stream: null,
  copies: null,
  ...given,
});

export const newTopic = (given: Partial<Topic> & Pick<Topic, 'id' | 'title' | 'created_at'>): Topic => ({
  icon: '💬',
  created_by: null,
  closed: false,
  pinned_order: null,
  muted: new Map(),
  ...given,
});

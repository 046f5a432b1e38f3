import { randomBytes } from 'node:crypto';
import type { Seconds } from '../site/state';

export interface Person {
  id: string;
  username: string;
}

export interface DirectMessage {
  id: string;
  created_at: Seconds;
  from: string;
  text: string;
  file: { kind: 'image' | 'video' | 'audio'; blob: string } | null;
  link: { kind: 'share' | 'reply_to' | 'mention'; url: string } | null;
  reply_to: string | null;
  /** Who likes it. */
  likes: string[];
  unsupported: boolean;
}

export interface Thread {
  id: string;
  /** Everybody but the account itself. */
  people: string[];
  /** Oldest first. */
  messages: DirectMessage[];
}

export interface Comment {
  id: string;
  created_at: Seconds;
  from: string;
  text: string;
  hidden: boolean;
  replies: Comment[];
}

export type PostKind = 'IMAGE' | 'VIDEO' | 'CAROUSEL_ALBUM' | 'REELS' | 'STORY';

export interface Post {
  id: string;
  created_at: Seconds;
  kind: PostKind;
  caption: string;
  blob: string | null;
  thumbnail: string | null;
  likes: number;
  comments: Comment[];
}

export interface Account extends Person {
  name: string;
  picture: string | null;
  threads: Thread[];
  /** Newest first. */
  posts: Post[];
}

export interface Container {
  id: string;
  account: string;
  kind: PostKind;
  caption: string;
  blob: string | null;
  /** A part of a carousel, which is never published by itself. */
  part: boolean;
  children: string[];
  status: 'IN_PROGRESS' | 'FINISHED' | 'PUBLISHED' | 'ERROR';
  /** Why it cannot become a post. */
  reason: string;
  /** Reads of its status until it is finished. */
  reads: number;
}

export interface Token {
  account: string;
  expires_at: Seconds;
  revoked: boolean;
}

/** All that Instagram remembers. Maps, plain records and bytes only, as the site's state. */
export interface InstagramState {
  accounts: Map<string, Account>;
  people: Map<string, Person>;
  tokens: Map<string, Token>;
  /** What the consent page hands out, for the site to trade in once. */
  codes: Map<string, { account: string; made_at: Seconds }>;
  containers: Map<string, Container>;
  files: Map<string, { type: string; bytes: Uint8Array }>;
  last_number: number;
}

export const emptyInstagram = (): InstagramState => ({
  accounts: new Map(),
  people: new Map(),
  tokens: new Map(),
  codes: new Map(),
  containers: new Map(),
  files: new Map(),
  last_number: 0,
});

/** Rises, so that what was made in the same second keeps its order. */
export const newNumber = (state: InstagramState): string => `1784140${String(++state.last_number).padStart(10, '0')}`;
export const newMessageId = (state: InstagramState): string => `aWdfZAG1faXRlbTox${newNumber(state)}`;

export function keepFile(state: InstagramState, type: string, bytes: Uint8Array): string {
  const id = randomBytes(12).toString('hex');
  state.files.set(id, { type, bytes });
  return id;
}

export function addAccount(state: InstagramState, given: Pick<Account, 'id' | 'username' | 'name'> & Partial<Account>): Account {
  const account: Account = { picture: null, threads: [], posts: [], ...given };
  state.accounts.set(account.id, account);
  return account;
}

export function addPerson(state: InstagramState, id: string, username: string): Person {
  const person = { id, username };
  state.people.set(id, person);
  return person;
}

export const newMessage = (
  state: InstagramState,
  given: Pick<DirectMessage, 'from' | 'created_at'> & Partial<DirectMessage>,
): DirectMessage => ({
  id: newMessageId(state),
  text: '',
  file: null,
  link: null,
  reply_to: null,
  likes: [],
  unsupported: false,
  ...given,
});

/** The conversation of an account with somebody, begun when there is none. */
export function threadWith(state: InstagramState, account: Account, ...people: string[]): Thread {
  const found = account.threads.find((thread) => thread.people.join() === people.join());
  if (found) return found;
  const thread: Thread = { id: `aWdfZAG06${newNumber(state)}`, people, messages: [] };
  account.threads.push(thread);
  return thread;
}

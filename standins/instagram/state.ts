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
  /** Ids of the people who like the message. */
  likes: string[];
  unsupported: boolean;
}

export interface Thread {
  id: string;
  /** Ids of all members except the account itself. */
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
  /** An item of a carousel, which is never published by itself. */
  part: boolean;
  children: string[];
  status: 'IN_PROGRESS' | 'FINISHED' | 'PUBLISHED' | 'ERROR';
  /** The error message of a failed container. */
  reason: string;
  /** How often its status is read as IN_PROGRESS before it is FINISHED. */
  reads: number;
}

export interface Token {
  account: string;
  expires_at: Seconds;
  revoked: boolean;
}

/** Everything that the simulated Instagram stores. Use only maps, plain objects and bytes: the whole value is serialized to a file. */
export interface InstagramState {
  accounts: Map<string, Account>;
  people: Map<string, Person>;
  tokens: Map<string, Token>;
  /** OAuth codes from the consent page. The site exchanges each for a token, once. */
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

/** Returns an increasing number, so that ids made in the same second keep their order. */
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

/** Returns an account's thread with these people, and creates it if there is none. */
export function threadWith(state: InstagramState, account: Account, ...people: string[]): Thread {
  const found = account.threads.find((thread) => thread.people.join() === people.join());
  if (found) return found;
  const thread: Thread = { id: `aWdfZAG06${newNumber(state)}`, people, messages: [] };
  account.threads.push(thread);
  return thread;
}

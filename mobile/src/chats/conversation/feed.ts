import { decryptPayload, type MessagePayload } from '../../crypto';
import { pacer } from './pace';
import type { ConversationDetail, MessageRow, SealedMessage } from '../messages/records';
import { isManager } from '../topics/topic-rules';

/** The loaded part of a conversation. */
export interface MessageFeed {
  /** Oldest first. */
  messages: readonly MessageRow[];
  /** Whether there are older messages to load. */
  more: boolean;
  /** The newest message that each member has read, by member id. */
  readBy: Readonly<Record<string, string | null>>;
}

export const EMPTY_FEED: MessageFeed = { messages: [], more: true, readBy: {} };

export type KeyLookup = (epoch: number) => Promise<Uint8Array | null>;

type Sealed = Pick<SealedMessage, 'epoch' | 'ciphertext' | 'nonce'>;

export async function openPayload(keyOf: KeyLookup, conversationId: string, sealed: Sealed): Promise<MessagePayload | null> {
  const { epoch, ciphertext, nonce } = sealed;
  if (!ciphertext || !nonce) return null;
  const key = await keyOf(epoch);
  return key && decryptPayload(key, conversationId, epoch, ciphertext, nonce);
}

/** Decrypts messages one after another. A message that can't be decrypted gets no payload. */
export async function openMessages(keyOf: KeyLookup, conversationId: string, rows: readonly SealedMessage[]): Promise<MessageRow[]> {
  const keys = new Map<number, Promise<Uint8Array | null>>();
  const keyOnce: KeyLookup = (epoch) => {
    const key = keys.get(epoch) ?? keyOf(epoch);
    keys.set(epoch, key);
    return key;
  };
  const pause = pacer();
  const opened: MessageRow[] = [];
  for (const row of rows) {
    opened.push({ ...row, payload: row.deleted ? null : await openPayload(keyOnce, conversationId, row) });
    await pause();
  }
  return opened;
}

/** Whether the feed already shows this version of the message. */
export function isKnown(shown: MessageRow | undefined, row: SealedMessage): boolean {
  if (!shown || (row.ciphertext && !row.deleted && !shown.payload)) return false;
  return JSON.stringify({ ...shown, payload: undefined }) === JSON.stringify(row);
}

const byId = (a: { id: string }, b: { id: string }) => (a.id < b.id ? -1 : a.id > b.id ? 1 : 0);

/** Returns the feed with new and updated messages. If nothing has changed, it returns the same feed. */
export function mergeMessages(feed: MessageFeed, opened: readonly MessageRow[], { more = feed.more, readBy = feed.readBy }): MessageFeed {
  const marks = JSON.stringify(readBy) === JSON.stringify(feed.readBy) ? feed.readBy : readBy;
  if (opened.length === 0) return more === feed.more && marks === feed.readBy ? feed : { ...feed, more, readBy: marks };
  const rows = new Map([...feed.messages, ...opened].map((row) => [row.id, row]));
  return { messages: [...rows.values()].sort(byId), more, readBy: marks };
}

export const hasExpired = (row: MessageRow, now: number) => row.expires_at !== null && row.expires_at <= now;

/** Returns the messages that haven't expired. */
export const visible = (feed: MessageFeed, now = Date.now() / 1000): MessageRow[] => feed.messages.filter((row) => !hasExpired(row, now));

/** Returns a new feed without the content of expired messages. Their rows stay, as further pages are requested by their ids. */
export const emptyExpired = (feed: MessageFeed, now: number): MessageFeed => ({
  ...feed,
  messages: feed.messages.map((row) =>
    row.payload && hasExpired(row, now) ? { ...row, payload: null, ciphertext: null, nonce: null } : row,
  ),
});

/** Returns when the next message expires, or null. */
export function nextExpiry(feed: MessageFeed, now: number): number | null {
  const times = feed.messages.flatMap(({ expires_at }) => (expires_at !== null && expires_at > now ? [expires_at] : []));
  return times.length > 0 ? times.reduce((first, time) => Math.min(first, time)) : null;
}

export const newestId = (feed: MessageFeed): string | null => feed.messages.at(-1)?.id ?? null;
export const oldestId = (feed: MessageFeed): string | null => feed.messages[0]?.id ?? null;

/** Returns the id of the message before this one, or null. */
export const predecessorId = (feed: MessageFeed, id: string): string | null =>
  feed.messages[feed.messages.findIndex((row) => row.id === id) - 1]?.id ?? null;

/** Returns the id of the newest message from another member. */
export const toRead = (feed: MessageFeed, me: number): string | null => feed.messages.findLast((row) => row.sender_id !== me)?.id ?? null;

/** Whether another member than the sender has read the message. */
export const readByOthers = (feed: MessageFeed, row: Pick<MessageRow, 'id' | 'sender_id'>): boolean =>
  Object.entries(feed.readBy).some(([member, read]) => member !== String(row.sender_id) && read !== null && read >= row.id);

export const canEdit = (row: MessageRow, me: number): boolean =>
  row.sender_id === me && row.kind === 'text' && !row.deleted && row.payload?.t === 'text';

export const lastEditable = (rows: readonly MessageRow[], me: number): MessageRow | null =>
  rows.findLast((row) => canEdit(row, me)) ?? null;

export function canDelete(row: MessageRow, me: number, detail: Pick<ConversationDetail, 'type' | 'role'>): boolean {
  if (row.deleted || row.kind === 'system' || row.kind === 'call') return false;
  return row.sender_id === me || (detail.type === 'group' && isManager(detail));
}

/** Returns the message that this one replies to, if it is loaded. */
export const repliedTo = (feed: MessageFeed, row: Pick<MessageRow, 'reply_to'>): MessageRow | null =>
  (row.reply_to !== null && feed.messages.find(({ id }) => id === row.reply_to)) || null;

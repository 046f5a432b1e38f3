import type { MessageFeed } from '../conversation/feed';
import type { MessageRow } from '../messages/records';
import { type Entry, isBubble, type Spot, spotKey } from './entry';
import type { Outbox } from './outbox';
import { payloadOf } from './requests';

const rows = new WeakMap<Entry, MessageRow>();

/** The entry as the feed draws it. */
function rowOf(entry: Entry, me: number): MessageRow | null {
  const { content, key, place, step, writtenAt } = entry;
  if (!isBubble(content)) return null;
  const known = rows.get(entry);
  if (known) return known;
  const payload = payloadOf(content, entry);
  const row: MessageRow = {
    id: key,
    sender_id: me,
    kind: payload.t,
    deleted: false,
    epoch: 0,
    ciphertext: null,
    nonce: null,
    created_at: writtenAt,
    edited: false,
    edited_at: null,
    expires_at: null,
    reply_to: (content.kind === 'text' ? content.context?.message.id : content.replyTo) ?? null,
    thread_root_id: place.thread_root_id ?? null,
    topic_id: place.topic_id ?? null,
    reactions: [],
    thread: null,
    system: null,
    secret: null,
    recipients: [],
    payload,
    onItsWay: step === 'sent' ? 'sent' : 'pending',
  };
  rows.set(entry, row);
  return row;
}

const UNDER_WAY: readonly Entry['step'][] = ['waiting', 'sending', 'sent'];

/** The feed with what is on its way there at its end, until the chat itself has it. */
export function withOutgoing(
  feed: MessageFeed,
  entries: readonly Entry[],
  at: Spot,
  { me, keyOf }: Pick<Outbox, 'me' | 'keyOf'>,
): MessageFeed {
  const here = entries.filter((entry) => UNDER_WAY.includes(entry.step) && spotKey(entry.at) === spotKey(at));
  if (here.length === 0) return feed;
  const there = new Set(feed.messages.slice(-100).map(keyOf));
  const newest = feed.messages.at(-1)?.created_at ?? 0;
  const outgoing = here.flatMap((entry) => (there.has(entry.key) ? [] : (rowOf(entry, me) ?? [])));
  // A clock that is behind must not open an earlier day under a later one.
  const messages = outgoing.map((row) => (row.created_at < newest ? { ...row, created_at: newest } : row));
  return outgoing.length === 0 ? feed : { ...feed, messages: [...feed.messages, ...messages] };
}

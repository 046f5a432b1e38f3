import { emptyMessage, findMessage, isFromSite, undeletedMessage, manages, type ChatAccess, topicOf, unpin } from './chats';
import { Refusal } from './refusals';
import { closeCopy, copiesOf, endCopies } from './secrets';
import { id, optional } from './validation';
import type { Site } from './site';
import { type Conversation, type Id, type Message, newMessage } from './state';

/** The request fields for a new message's topic, thread and quoted message. */
export const placeFields = { topic_id: optional(id), thread_root_id: optional(id), reply_to: optional(id) };

export interface Draft extends Pick<Message, 'kind' | 'epoch' | 'ciphertext' | 'nonce'> {
  topic_id?: Id | null | undefined;
  thread_root_id?: Id | null | undefined;
  reply_to?: Id | null | undefined;
  also_to_chat?: boolean | undefined;
  silent?: boolean | undefined;
  mentions?: number[] | undefined;
  stream?: Uint8Array | null;
}

/** Checks whether a message may be posted. Returns it with the right topic, reply and mentions. */
export function checkDraft(site: Site, access: ChatAccess, draft: Draft): Draft {
  const { chat, user } = access;
  let { topic_id: topic = null } = draft;
  if (draft.thread_root_id) {
    if (chat.type !== 'group') throw new Refusal('not_found');
    const root = undeletedMessage(site, access, draft.thread_root_id);
    if (root.thread_root_id !== null || isFromSite(root)) throw new Refusal('not_found');
    topic = root.topic_id;
  } else if (draft.also_to_chat) throw new Refusal('invalid_request');
  if (topic !== null && topicOf(chat, topic).closed && !manages(access)) throw new Refusal('topic_closed');
  if (chat.epoch === 0 || draft.epoch !== chat.epoch) throw new Refusal('stale_key');
  const mentions = [...new Set(draft.mentions)].filter((person) => chat.type === 'group' && person !== user.id && chat.members.has(person));
  const reply_to = draft.reply_to && findMessage(site, access, draft.reply_to) ? draft.reply_to : null;
  return { ...draft, topic_id: topic, reply_to, mentions };
}

/** Stores a checked message and notifies everybody. */
export function post(site: Site, { chat, user }: ChatAccess, draft: Draft): Id {
  const now = site.now();
  const { kind, epoch, ciphertext, nonce, topic_id = null, mentions = [], silent = false, stream = null } = draft;
  const message = newMessage({
    id: site.newId(),
    sender_id: user.id,
    created_at: now,
    expires_at: chat.timer === null ? null : now + chat.timer,
    kind,
    epoch,
    ciphertext,
    nonce,
    topic_id,
    mentions,
    silent,
    stream,
    thread_root_id: draft.thread_root_id ?? null,
    reply_to: draft.reply_to ?? null,
  });
  chat.messages.push(message);
  // Clients don't show thread replies in the chat, so a reply that belongs to both is stored twice.
  const copy = draft.also_to_chat ? { ...message, id: site.newId(), thread_root_id: null, reply_to: null, reactions: [] } : null;
  if (copy) chat.messages.push(copy);
  for (const member of chat.members.values()) member.hidden = false;
  for (const person of mentions) site.alert(person, { type: 'chat.mention', actor: user.id, conversation_id: chat.id });
  site.announce(chat, 'message', message.id, user.id);
  if (copy) site.announce(chat, 'message', copy.id, user.id);
  announceRoot(site, chat, message, user.id);
  return message.id;
}

/** Notifies clients of the thread's first message, which shows the number of replies. No other event would update it. */
function announceRoot(site: Site, chat: Conversation, reply: Message, actor: number): void {
  if (reply.thread_root_id !== null) site.announce(chat, 'edit', reply.thread_root_id, actor);
}

export function deleteForAll(site: Site, { chat, user }: ChatAccess, message: Message): void {
  if (message.copies?.length === 0) {
    // No copy of this secret was sent, so nobody else has seen its message.
    removeRows(site, chat, (row) => row === message);
    site.announce(chat, 'delete', message.id, user.id, [user.id]);
    return;
  }
  endCopies(site, copiesOf(site, message), user.id);
  const { wasPinned } = emptyMessage(chat, message);
  site.announce(chat, 'delete', message.id, user.id);
  announceRoot(site, chat, message, user.id);
  if (wasPinned) site.announce(chat, 'settings', null, user.id);
}

/** Removes messages completely, as when they expire or their topic is deleted. */
export function removeRows(site: Site, chat: Conversation, gone: (message: Message) => boolean): { removed: boolean; wasPinned: boolean } {
  const lost = chat.messages.filter(gone);
  for (const line of lost) for (const copy of copiesOf(site, line)) closeCopy(site, copy, 'ended', 'deleted', null);
  if (lost.length > 0) chat.messages = chat.messages.filter((message) => !gone(message));
  const pins = lost.map(({ id }) => unpin(chat, id));
  return { removed: lost.length > 0, wasPinned: pins.includes(true) };
}

/** Posts a message of the site itself, such as "Chat update". */
export function postSystemRow(site: Site, chat: Conversation, actor: number): void {
  const now = site.now();
  const expires_at = chat.timer === null ? null : now + chat.timer;
  const row = newMessage({ id: site.newId(), sender_id: null, kind: 'system', epoch: chat.epoch, created_at: now, expires_at });
  chat.messages.push(row);
  site.announce(chat, 'message', row.id, actor);
}

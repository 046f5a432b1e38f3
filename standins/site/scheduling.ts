import type { ChatAccess } from './chats';
import { checkDraft, type Draft, post } from './posting';
import { Refusal } from './refusals';
import type { Site } from './site';
import type { Conversation, Id, ScheduledMessage, Seconds } from './state';

const FURTHEST = 30 * 24 * 3600;
const MOST = 50;

/** Throws unless the time is in the future, but not too far ahead. The client has already checked the minimum delay. */
export function checkSendTime(site: Site, at: Seconds): void {
  if (at <= site.now() || at > site.now() + FURTHEST) throw new Refusal('schedule_range');
}

export function schedule(site: Site, { chat, user }: ChatAccess, draft: Draft, send_at: Seconds): Id {
  if (chat.scheduled.filter(({ sender_id }) => sender_id === user.id).length >= MOST) throw new Refusal('too_many_scheduled');
  const { kind, epoch, ciphertext, nonce, topic_id = null, thread_root_id = null, reply_to = null } = draft;
  const waiting: ScheduledMessage = {
    id: site.newId(),
    sender_id: user.id,
    send_at,
    failed: false,
    kind: kind === 'poll' ? 'poll' : 'text',
    epoch,
    ciphertext: ciphertext ?? '',
    nonce: nonce ?? '',
    reply_to,
    thread_root_id,
    also_to_chat: draft.also_to_chat ?? false,
    topic_id,
    silent: draft.silent ?? false,
    mentions: draft.mentions ?? [],
  };
  chat.scheduled.push(waiting);
  site.announce(chat, 'scheduled', null, user.id, [user.id]);
  return waiting.id;
}

function sendDue(site: Site, chat: Conversation, due: ScheduledMessage): void {
  const user = site.state.users.get(due.sender_id);
  const me = chat.members.get(due.sender_id);
  const drop = () => void (chat.scheduled = chat.scheduled.filter((other) => other !== due));
  if (!user || !me) return drop();
  const access = { chat, me, user };
  try {
    const draft = checkDraft(site, access, due);
    drop();
    post(site, access, draft);
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    due.failed = true;
    const type = error.code === 'stale_key' ? 'chat.scheduled_failed' : 'chat.scheduled_topic';
    site.alert(user.id, { type, conversation_id: chat.id });
  }
  site.announce(chat, 'scheduled', null, user.id, [user.id]);
}

/** Posts the scheduled messages that are due, with the same checks as for any message. */
export function sendAllDue(site: Site): void {
  const now = site.now();
  for (const chat of site.state.conversations.values()) {
    const due = chat.scheduled.filter(({ failed, send_at }) => !failed && send_at <= now);
    for (const waiting of due.sort((one, other) => one.send_at - other.send_at)) sendDue(site, chat, waiting);
  }
}

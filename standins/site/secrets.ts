import type { Site } from './site';
import type { Message, SecretCopy, SecretEnd } from './state';
import type { SecretCard } from './wire';

export const copiesOf = (site: Site, { copies }: Message): SecretCopy[] => (copies ?? []).flatMap((id) => site.state.secrets.get(id) ?? []);

/** Returns a secret as the viewer sees it. Null if they are neither its sender nor a recipient. */
export function cardOf(site: Site, message: Message, viewer: number): SecretCard | null {
  const copies = copiesOf(site, message);
  const isSender = message.sender_id === viewer;
  const own = isSender
    ? (copies.find(({ state }) => state === 'active') ?? copies[0])
    : copies.find(({ recipient }) => recipient === viewer);
  if (!own) return null;
  const openings = (isSender ? copies : [own]).flatMap(({ first_opened_at }) => first_opened_at ?? []);
  return {
    // The sender sees the first copy's id, so that it stays the same while copies end one by one.
    id: isSender ? (copies[0] ?? own).id : own.id,
    state: own.state,
    direction: isSender ? 'out' : 'in',
    openable: !isSender && own.state === 'active',
    first_opened_at: openings.length > 0 ? Math.min(...openings) : null,
    expires_at: own.expires_at,
    end_reason: own.end_reason,
    ended_by: own.ended_by === null ? null : own.ended_by === viewer ? 'me' : 'other',
  };
}

/** Notifies clients of the secret's message. No other event would update what it shows. */
export function announceCopy(site: Site, { chat, line }: SecretCopy, actor: number | null): void {
  const conversation = site.state.conversations.get(chat ?? '');
  if (conversation) site.announce(conversation, 'edit', line, actor);
}

/** Ends an active copy and erases its contents. */
export function closeCopy(site: Site, copy: SecretCopy, state: SecretCopy['state'], reason: SecretEnd | null, by: number | null): void {
  if (copy.state !== 'active') return;
  Object.assign(copy, { state, end_reason: reason, ended_by: by, envelope: null, stream: null });
  announceCopy(site, copy, by);
}

/** Deletes copies for one side, and notifies the other. */
export function endCopies(site: Site, copies: readonly SecretCopy[], by: number): void {
  for (const copy of copies) {
    if (copy.state !== 'active') continue;
    closeCopy(site, copy, 'ended', 'deleted', by);
    const other = by === copy.sender ? copy.recipient : copy.sender;
    site.alert(other, { type: 'secret.deleted', actor: by, conversation_id: copy.chat });
  }
}

/** Ends the copies of a recipient whose key was reset or whose account was closed. Nobody can decrypt them any more. */
export function loseCopies(site: Site, recipient: number, reason: Exclude<SecretEnd, 'deleted'>): void {
  for (const copy of site.state.secrets.values()) {
    if (copy.recipient !== recipient || copy.state !== 'active') continue;
    closeCopy(site, copy, 'ended', reason, null);
    if (reason === 'recipient_key_reset') site.alert(copy.sender, { type: 'secret.lost', actor: recipient, conversation_id: copy.chat });
  }
}

import { ApiFailure } from '../../core/api-failure';
import { t } from '../../i18n';
import { canForward } from '../messages/message-actions';
import { forwardPayload } from '../messages/payload';
import type { ConversationRow, Member, MessageRow } from '../messages/records';
import { rowTitle } from '../list/row-texts';
import { type Attempt, wholeChat } from '../outbox/attempt';

export interface ForwardTarget {
  /** Empty if the user's chat for saved messages doesn't exist yet. */
  id: string;
  title: string;
  saved: boolean;
}

/** Returns the chats that can receive a copy: those that have a key, and the saved messages, whose chat is created on demand. */
export function forwardTargets(rows: readonly ConversationRow[]): ForwardTarget[] {
  const targets = rows.filter(({ epoch }) => epoch > 0).map((row) => ({ id: row.id, title: rowTitle(row), saved: row.saved }));
  return rows.some(({ saved }) => saved) ? targets : [{ id: '', title: t('saved_messages'), saved: true }, ...targets];
}

/** Returns the author's name for the forwarded copy, or undefined for the user's own message. */
export function forwardAuthor(
  senderId: number | null,
  me: number,
  members: readonly Pick<Member, 'id' | 'name'>[],
  rows: readonly Pick<ConversationRow, 'peer'>[],
): string | undefined {
  if (senderId === me) return undefined;
  return members.find(({ id }) => id === senderId)?.name ?? rows.find(({ peer }) => peer?.id === senderId)?.peer?.name ?? '?';
}

export interface Forwarded {
  conversationId: string;
  message: MessageRow;
  /** The original author's name. */
  from?: string | undefined;
}

/** Sends a copy of the message to another chat, encrypted with that chat's key. */
export async function forwardMessage(
  attempt: Pick<Attempt, 'send'>,
  { message, conversationId, from }: Forwarded,
  targetId: string,
): Promise<void> {
  if (!canForward(message) || !message.payload) throw new ApiFailure(422, 'invalid_request');
  const payload = forwardPayload(message.payload, from);
  await attempt.send(wholeChat(targetId), { kind: 'forward', payload, from: { conversationId, messageId: message.id } });
}

import { ApiFailure } from '../../core/api-failure';
import { t } from '../../i18n';
import { canForward } from '../messages/message-actions';
import { forwardPayload } from '../messages/payload';
import type { ConversationRow, Member, MessageRow } from '../messages/records';
import { rowTitle } from '../list/row-texts';
import { type Attempt, wholeChat } from '../outbox/attempt';

export interface ForwardTarget {
  /** Empty for the saved messages while that chat is still to be made. */
  id: string;
  title: string;
  saved: boolean;
}

/** The chats that a copy can be sealed for. */
export function forwardTargets(rows: readonly ConversationRow[]): ForwardTarget[] {
  const targets = rows.filter(({ epoch }) => epoch > 0).map((row) => ({ id: row.id, title: rowTitle(row), saved: row.saved }));
  return rows.some(({ saved }) => saved) ? targets : [{ id: '', title: t('saved_messages'), saved: true }, ...targets];
}

/** Whose name a forwarded copy carries; none for one's own message. */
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
  /** The first author's name. */
  from?: string | undefined;
}

/** Sends a copy into another chat, sealed under that chat's key. */
export async function forwardMessage(
  attempt: Pick<Attempt, 'send'>,
  { message, conversationId, from }: Forwarded,
  targetId: string,
): Promise<void> {
  if (!canForward(message) || !message.payload) throw new ApiFailure(422, 'invalid_request');
  const payload = forwardPayload(message.payload, from);
  await attempt.send(wholeChat(targetId), { kind: 'forward', payload, from: { conversationId, messageId: message.id } });
}

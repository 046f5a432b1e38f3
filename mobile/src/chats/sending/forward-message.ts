import { ApiFailure } from '../../core/api-failure';
import { encryptPayload } from '../../crypto';
import { t } from '../../i18n';
import type { ChatService } from '../list/chat-service';
import { canForward } from '../messages/message-actions';
import { forwardPayload, forwardRequest } from '../messages/payload';
import type { ConversationRow, Member, MessageRow } from '../messages/records';
import { rowTitle } from '../list/row-texts';
import type { SiteApi } from '../site-api';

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
export async function forwardMessage(api: SiteApi, chats: ChatService, source: Forwarded, targetId: string): Promise<void> {
  const { message, conversationId, from } = source;
  if (!canForward(message) || !message.payload) throw new ApiFailure(422, 'invalid_request');
  const payload = forwardPayload(message.payload, from);
  for (let again = false; ; again = true) {
    const target = await chats.detail(targetId, true);
    const key = await chats.chatKey(targetId, target.epoch);
    if (!key) throw new ApiFailure(409, 'no_chat_key');
    const sealed = await encryptPayload(key, targetId, target.epoch, payload);
    const { path, body } = forwardRequest(target, { conversationId, messageId: message.id }, payload, sealed);
    try {
      await api.post(path, body);
      return;
    } catch (failure) {
      if (again || !(failure instanceof ApiFailure) || failure.code !== 'stale_key') throw failure;
    }
  }
}

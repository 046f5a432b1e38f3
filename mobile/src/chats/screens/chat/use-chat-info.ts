import { useMemo } from 'react';
import { services } from '../../../core/services';
import { useStore } from '../../../ui/use-store';
import type { Conversation } from '../../conversation/conversation';
import type { ConversationInfo } from '../../conversation/conversation-reader';
import type { ConversationDetail, ConversationRow } from '../../messages/records';

/** The chat's details until the site has answered. The list's row is newer than the details of an earlier visit. */
function expectedDetail({ peer, ...row }: ConversationRow, last: ConversationDetail | null): ConversationDetail {
  const other = peer && { ...peer, online: false, last_seen_at: null, seen_hidden: true, active: true, member_role: 'member' as const };
  const members = other ? [other] : [];
  return { role: 'member', timer: null, timers: [], members, ...last, ...row, pinned_message: null };
}

/** Returns what is known of an open chat. The chat list has enough for the user to write before the chat is loaded. */
export function useChatInfo({ id, info }: Conversation): ConversationInfo {
  const { chats } = services();
  const loaded = useStore(info);
  const row = useStore(chats.list, () => chats.lastRow(id));
  const expected = useMemo(() => (row ? expectedDetail(row, chats.lastDetail(id)) : null), [chats, id, row]);
  if (loaded.detail || !expected) return loaded;
  return { ...loaded, detail: expected, noKey: !expected.keys.some(({ epoch }) => epoch === expected.epoch) };
}

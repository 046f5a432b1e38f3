import { useMemo } from 'react';
import { services } from '../../../core/services';
import { useStore } from '../../../ui/use-store';
import type { Conversation } from '../../conversation/conversation';
import type { ConversationInfo } from '../../conversation/conversation-reader';
import type { ConversationDetail, ConversationRow } from '../../messages/records';

/** The site hasn't answered yet. The row is newer than what an earlier visit has left. */
function expectedDetail({ peer, ...row }: ConversationRow, last: ConversationDetail | null): ConversationDetail {
  const other = peer && { ...peer, online: false, last_seen_at: null, seen_hidden: true, active: true, member_role: 'member' as const };
  const members = other ? [other] : [];
  return { role: 'member', timer: null, timers: [], members, ...last, ...row, pinned_message: null };
}

/** What is known of an open chat. Before it is loaded the list tells enough, so that whoever opens it can write at once. */
export function useChatInfo({ id, info }: Conversation): ConversationInfo {
  const { chats } = services();
  const loaded = useStore(info);
  const row = useStore(chats.list, () => chats.lastRow(id));
  const expected = useMemo(() => (row ? expectedDetail(row, chats.lastDetail(id)) : null), [chats, id, row]);
  if (loaded.detail || !expected) return loaded;
  return { ...loaded, detail: expected, noKey: !expected.keys.some(({ epoch }) => epoch === expected.epoch) };
}

import { lastSeen } from '../../core/labels';
import { t } from '../../i18n';
import type { td, TgAccount } from '../../tg-core';
import type { HeaderStatus } from '../../ui/chat-header';
import { senderName } from './names';

type Stores = Pick<TgAccount, 'core' | 'chats' | 'typing'>;

export type PeerStatus =
  | { kind: 'members' | 'subscribers'; count: number }
  | { kind: 'seen'; at: number }
  | { kind: 'bot' | 'online' | 'recently' | 'week' | 'month' | 'long_ago' };

function presence(status: td.UserStatus, now: number): PeerStatus {
  switch (status['@type']) {
    case 'userStatusOnline':
      return status.expires > now ? { kind: 'online' } : { kind: 'seen', at: status.expires };
    case 'userStatusOffline':
      return { kind: 'seen', at: status.was_online };
    case 'userStatusRecently':
      return { kind: 'recently' };
    case 'userStatusLastWeek':
      return { kind: 'week' };
    case 'userStatusLastMonth':
      return { kind: 'month' };
    default:
      return { kind: 'long_ago' };
  }
}

/** Returns the number of members, or when the other person was last seen. */
export function peerStatus({ core, chats }: Pick<Stores, 'core' | 'chats'>, chatId: number, now = Date.now() / 1000): PeerStatus | null {
  const type = chats.chats.get(chatId)?.type;
  if (!type) return null;
  if (type['@type'] === 'chatTypeBasicGroup')
    return { kind: 'members', count: core.basicGroups.get(type.basic_group_id)?.member_count ?? 0 };
  if (type['@type'] === 'chatTypeSupergroup') {
    const count = core.supergroups.get(type.supergroup_id)?.member_count ?? 0;
    return { kind: type.is_channel ? 'subscribers' : 'members', count };
  }
  const user = core.users.get(type.user_id);
  if (!user) return null;
  return user.type['@type'] === 'userTypeBot' ? { kind: 'bot' } : presence(user.status, now);
}

function statusText(status: PeerStatus): string {
  switch (status.kind) {
    case 'members':
    case 'subscribers':
      return t(`tg_chat_${status.kind}`, { count: status.count });
    case 'seen':
      return lastSeen(status.at);
    case 'bot':
    case 'online':
      return t(`tg_chat_${status.kind}`);
    default:
      return t(`tg_chat_seen_${status.kind}`);
  }
}

/** Returns the status line under a chat's title: who is typing, or otherwise the number of members or the other person's presence. */
export function headerStatus(account: Stores, chatId: number): HeaderStatus | null {
  const [first, ...others] = account.typing.current(chatId);
  if (first) {
    const name = senderName(account, first.sender);
    const type = account.chats.chats.get(chatId)?.type['@type'];
    const typing = () => {
      if (others.length > 0) return t('tg_chat_typing_many', { count: others.length + 1 });
      if (first.action.startsWith('chatActionRecording')) return t('tg_chat_recording', { name });
      return type === 'chatTypePrivate' || type === 'chatTypeSecret' ? t('tg_chat_typing_private') : t('tg_chat_typing', { name });
    };
    return { text: typing(), tone: 'typing' };
  }
  const status = account.chats.kind(chatId) === 'saved' ? null : peerStatus(account, chatId);
  return status && { text: statusText(status), tone: status.kind === 'online' ? 'online' : 'muted' };
}

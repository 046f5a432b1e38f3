import { services } from '../../../core/services';
import { lastSeen } from '../../../core/labels';
import { t } from '../../../i18n';
import { useLocale } from '../../../i18n/use-locale';
import { Avatar } from '../../../ui/avatar';
import { ChatHeaderBar, type HeaderStatus } from '../../../ui/chat-header';
import { nav } from '../../../ui/nav';
import { infoShown } from '../../../ui/pane-commands';
import { OursMark } from '../../../ui/rows';
import { HeaderButton } from '../../../ui/stack-header';
import { Icon } from '../../../ui/icon';
import { Text, View } from '../../../ui/kit';
import { useTheme } from '../../../ui/theme';
import { SIZE, TYPE } from '../../../ui/tokens';
import { useTimedValue } from '../../../ui/use-timed-value';
import { useStore } from '../../../ui/use-store';
import { useNarrowWindow } from '../../../ui/window-size';
import type { ConversationDetail, Member } from '../../messages/records';
import { rowTitle } from '../../list/row-texts';
import { placeTitle } from '../../topics/topic-rules';
import { GroupCallButton } from './group-call';
import type { OpenChat } from './open-chat';

export interface ChatTitleProps {
  chat: OpenChat;
  topicTitle: string | undefined;
  /** Whether the topic is closed. Managers may still write in a closed topic. */
  closed: boolean;
  onSearch: () => void;
}

/** The header of an open team chat: its title, its status and its buttons. */
export function ChatTitle({ chat, topicTitle, closed, onSearch }: ChatTitleProps) {
  useLocale();
  const { panel, text, muted } = useTheme();
  const narrow = useNarrowWindow();
  const { conversation, typing } = chat;
  const { id, me } = conversation;
  const { chats, calls } = services();
  const { detail, noKey, gone } = useStore(conversation.info);
  const row = useStore(chats.list, () => chats.lastRow(id));
  const isTyping = useStore(typing.typers, (typers) => typers.length > 0);
  const member = detail?.type === 'direct' ? detail.members.find((each) => each.id !== me) : undefined;
  // Until the details are loaded, the chat list's row has the name and the photo.
  const chatShown = detail ? { ...detail, peer: member ?? null } : row;
  const peer = chatShown?.type === 'direct' ? chatShown.peer : null;
  const peerPhoto = useStore(chats.list, ({ avatars }) => (peer && avatars[peer.id]) ?? null);
  const seen = useTimedValue(() => (member?.last_seen_at && !member.seen_hidden ? lastSeen(member.last_seen_at) : null));
  const place = placeTitle(chatShown ? rowTitle(chatShown) : '', topicTitle);
  const isInfoShown = useStore(infoShown);
  const openInfo = detail ? () => nav.openInfo({ kind: 'tsn', id }) : undefined;
  const call = member && !noKey ? (video: boolean) => chat.run(() => calls.start(id, video, member)) : undefined;
  return (
    <ChatHeaderBar
      avatar={
        <Avatar
          photo={chatShown?.saved ? null : peer ? peerPhoto : (chatShown?.photo ?? null)}
          name={(chatShown && rowTitle(chatShown)) || '?'}
          seed={peer?.id ?? id}
          size={SIZE.headerAvatar}
          mark={<OursMark size={SIZE.markDesktop} ring={panel} />}
        />
      }
      title={
        <View
          role="heading"
          aria-level={1}
          aria-label={closed ? `${t('topic_closed_mark')}: ${place}` : place}
          style={{ flexDirection: 'row', alignItems: 'center', gap: 4 }}
        >
          {closed && <Icon name="lock" size={14} color={muted} />}
          <Text lines={1} style={{ fontSize: TYPE.header, fontWeight: 700, lineHeight: '20px', color: text }}>
            {place}
          </Text>
        </View>
      }
      // A narrow window has no room for this label, and the avatar's badge says the same.
      source={!narrow && <Text style={{ flex: 'none', fontSize: TYPE.meta, fontWeight: 600, color: muted }}>{t('shell_source_ours')}</Text>}
      status={detail && statusOf(detail, member, isTyping, seen)}
      onTitlePress={openInfo}
      actions={
        <>
          {call && <HeaderButton icon="phone" label={t('call_audio')} onPress={() => call(false)} />}
          {call && <HeaderButton icon="video" label={t('call_video')} onPress={() => call(true)} />}
          {detail?.type === 'group' && !gone && <GroupCallButton id={id} />}
          <HeaderButton icon="search" label={t('search_in_chat')} onPress={onSearch} />
          {openInfo && <HeaderButton icon="info" label={t('chat_info')} expanded={isInfoShown} onPress={openInfo} />}
        </>
      }
    />
  );
}

function statusOf(detail: ConversationDetail, peer: Member | undefined, isTyping: boolean, seen: string | null): HeaderStatus | null {
  if (isTyping) return { text: t('typing'), tone: 'typing' };
  if (detail.type === 'group') return { text: t('members_count', { count: detail.members.length }), tone: 'muted' };
  if (peer?.online) return { text: t('online'), tone: 'online' };
  return seen === null ? null : { text: seen, tone: 'muted' };
}

import { services } from '../../../core/services';
import { t } from '../../../i18n';
import { Avatar } from '../../../ui/avatar';
import { nav } from '../../../ui/nav';
import { paneCommands } from '../../../ui/pane-commands';
import { OursMark } from '../../../ui/rows';
import { ProfileCard, type ProfileCardProps } from '../../../ui/info-rows';
import { useTheme } from '../../../ui/theme';
import { SIZE } from '../../../ui/tokens';
import { useTimedValue } from '../../../ui/use-timed-value';
import { useStore } from '../../../ui/use-store';
import { mutedNow } from '../../list/mute';
import { conversationAt } from '../../conversation/open-conversations';
import type { ConversationDetail, Member } from '../../messages/records';
import { rowTitle } from '../../list/row-texts';

export interface InfoHeadProps {
  detail: ConversationDetail;
  peer: Member | undefined;
  onCall: (peer: Member) => void;
  onMute: () => void;
}

function statusOf({ saved, type, members }: ConversationDetail, peer: Member | undefined): ProfileCardProps['status'] {
  if (saved) return { text: t('saved_hint'), tone: 'muted' };
  if (type === 'group') return { text: t('members_count', { count: members.length }), tone: 'muted' };
  if (peer?.online) return { text: t('online'), tone: 'online' };
  return peer && { text: peer.login, tone: 'muted' };
}

/** The top of the info panel: name, photo, status and quick actions. */
export function InfoHead({ detail, peer, onCall, onMute }: InfoHeadProps) {
  const { panel } = useTheme();
  const { id, saved } = detail;
  const { chats } = services();
  const peerPhoto = useStore(chats.list, (list) => (peer ? (list.avatars[peer.id] ?? null) : null));
  const muted = useTimedValue(() => mutedNow(detail.muted_until));
  // An archived chat has no row in the list.
  const name = useStore(chats.list, () => rowTitle(chats.row(id) ?? { ...detail, peer: peer ?? null }));
  const search = () => {
    // The info may belong to another chat than the open one, or cover the open one.
    if (!conversationAt(id)) nav.openChat({ kind: 'tsn', id });
    nav.closeCoveringPanel();
    setTimeout(() => paneCommands.emit('searchInChat'), 0);
  };
  return (
    <ProfileCard
      avatar={
        <Avatar
          photo={saved ? null : peer ? peerPhoto : detail.photo}
          name={name}
          seed={peer?.id ?? id}
          size={SIZE.profileAvatar}
          mark={<OursMark size={SIZE.markPhone} ring={panel} />}
        />
      }
      name={name}
      status={statusOf(detail, peer)}
      quick={[
        { icon: 'search', label: t('shell_panel_search'), onPress: search },
        { icon: 'phone', label: t('shell_panel_call'), onPress: () => peer && onCall(peer), disabled: !peer },
        {
          icon: muted ? 'bell' : 'bell-off',
          label: t(muted ? 'shell_panel_unmute' : 'shell_panel_mute'),
          onPress: onMute,
          disabled: saved,
        },
      ]}
    />
  );
}

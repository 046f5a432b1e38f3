import { services } from '../../../core/services';
import { t } from '../../../i18n';
import { Avatar } from '../../../ui/avatar';
import { Text, View } from '../../../ui/kit';
import { Hint } from '../../../ui/screen-kit';
import { SectionTitle } from '../../../ui/section-title';
import { useTheme } from '../../../ui/theme';
import { TYPE } from '../../../ui/tokens';
import { useStore } from '../../../ui/use-store';
import type { Member } from '../../messages/records';

/** The list of a group's members. */
export function Members({ members, me }: { members: readonly Member[]; me: number }) {
  const avatars = useStore(services().chats.list, (list) => list.avatars);
  return (
    <View style={{ flex: 'none', gap: 8, padding: '0 16px 8px' }}>
      <SectionTitle>{t('info_members')}</SectionTitle>
      <View role="list" aria-label={t('info_members')}>
        {members.map((member) => (
          <MemberRow key={member.id} member={member} mine={member.id === me} photo={avatars[member.id] ?? null} />
        ))}
      </View>
      <Hint>{t('info_site_only')}</Hint>
    </View>
  );
}

const HEIGHT = 48;

function MemberRow({
  member: { id, name, member_role: role, online },
  mine,
  photo,
}: {
  member: Member;
  mine: boolean;
  photo: number | null;
}) {
  const { text, muted, onlineText } = useTheme();
  const trailing = role === 'owner' ? t('role_owner') : role === 'admin' ? t('role_admin') : online ? t('online') : null;
  return (
    <View
      role="listitem"
      style={{
        flex: 'none',
        flexDirection: 'row',
        alignItems: 'center',
        gap: 10,
        height: HEIGHT,
        // Renders only the members in view: a group can be large.
        contentVisibility: 'auto',
        containIntrinsicHeight: HEIGHT,
      }}
    >
      <Avatar photo={photo} name={name} seed={id} size={36} />
      <Text lines={1} style={{ flex: 1, fontSize: 14, fontWeight: 600, color: text }}>
        {mine ? `${name} (${t('preview_you')})` : name}
      </Text>
      {trailing && <Text style={{ flex: 'none', fontSize: TYPE.small, color: role === 'member' ? onlineText : muted }}>{trailing}</Text>}
    </View>
  );
}

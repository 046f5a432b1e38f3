import { services } from '../../../core/services';
import { t } from '../../../i18n';
import { Avatar } from '../../avatar';
import { Pressable, Text, View } from '../../kit';
import { focusRing, useTheme } from '../../theme';
import { ICON_SIZE, SIZE } from '../../tokens';
import { useStore } from '../../use-store';
import { nav } from '../../nav';
import { setView } from '../shell-store';
import { focusSearchField } from '../sidebar-state';
import { HeaderButton, type HeaderButtonProps } from '../../stack-header';

const openSettings = () => nav.openSettings();

/** What the user types next is a colleague's name. Without the focus in the search field it would go to the open chat. */
function openContacts(): void {
  setView('contacts');
  focusSearchField();
}

/** The signed-in user, with the buttons for contacts, calls and settings. */
export function MeFooter({ mode }: { mode: 'full' | 'rail' }) {
  const { line, text, onlineText, hover, accent } = useTheme();
  const user = useStore(services().session.state, (state) => state.user);
  const id = user?.id ?? 0;
  const photo = useStore(services().chats.list, (list) => list.avatars[id] ?? null);
  const name = user?.name ?? '';
  const avatar = <Avatar photo={photo} name={name} seed={id} size={SIZE.meAvatar} />;
  const bar = { flex: 'none', height: SIZE.me, alignItems: 'center', borderTop: `1px solid ${line}` } as const;
  if (mode === 'rail')
    return (
      <Pressable
        aria-label={t('shell_open_settings')}
        title={t('shell_open_settings')}
        onPress={openSettings}
        style={({ hovered, focused }) => ({
          ...focusRing(focused, accent),
          ...bar,
          justifyContent: 'center',
          backgroundColor: hovered ? hover : 'transparent',
        })}
      >
        {avatar}
      </Pressable>
    );
  return (
    <View style={{ ...bar, flexDirection: 'row', gap: 10, padding: '0 8px 0 12px' }}>
      {avatar}
      <View style={{ flex: 1 }}>
        <Text lines={1} style={{ fontSize: 13, fontWeight: 700, color: text }}>
          {name}
        </Text>
        <Text style={{ fontSize: 11, color: onlineText }}>{t('shell_me_online')}</Text>
      </View>
      <View style={{ flex: 'none', flexDirection: 'row' }}>
        <BarButton icon="users" label={t('shell_open_contacts')} onPress={openContacts} />
        <BarButton icon="phone" label={t('shell_open_calls')} onPress={() => setView('calls')} />
        <BarButton icon="settings" label={t('shell_open_settings')} onPress={openSettings} />
      </View>
    </View>
  );
}

/** A small square button of the sidebar's bars. */
const BarButton = (props: HeaderButtonProps) => <HeaderButton {...props} size={ICON_SIZE.list} side={36} />;

import { services } from '../../core/services';
import { t } from '../../i18n';
import { useLocale } from '../../i18n/use-locale';
import { Avatar } from '../../ui/avatar';
import { useScreenOptions, type ScreenProps } from '../../ui/stack';
import { View } from '../../ui/kit';
import { PersonRow } from '../../ui/person-row';
import { Hint } from '../../ui/screen-kit';
import { useTheme } from '../../ui/theme';
import { useStore } from '../../ui/use-store';
import { readersOf } from '../conversation/readers';
import { messageOf, type MessageRoute } from './about-message';

/** Who has read one of the user's own messages. */
export function ReadersScreen({ route }: ScreenProps<MessageRoute>) {
  useLocale();
  const { background } = useTheme();
  const avatars = useStore(services().chats.list, (list) => list.avatars);
  useScreenOptions({ title: t('read_by') });
  const found = messageOf(route.params);
  const members = found?.conversation.info.get().detail?.members ?? [];
  const readers = found ? readersOf(found.message, found.conversation.feed.get().readBy, members, found.conversation.me) : [];
  return (
    <View style={{ flex: 1, overflowY: 'auto', backgroundColor: background }}>
      {readers.map(({ id, name }) => (
        <PersonRow key={id} avatar={<Avatar photo={avatars[id] ?? null} name={name} seed={id} size={36} />} title={name} />
      ))}
      {readers.length === 0 && (
        <View style={{ padding: 24, textAlign: 'center' }}>
          <Hint>{t('read_by_none')}</Hint>
        </View>
      )}
    </View>
  );
}

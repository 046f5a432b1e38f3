import { formatTime } from '../../core/labels';
import { t } from '../../i18n';
import { useLocale } from '../../i18n/use-locale';
import { useScreenOptions, type ScreenProps } from '../../ui/stack';
import { Text, View } from '../../ui/kit';
import { Hint, Screen } from '../../ui/screen-kit';
import { useTheme } from '../../ui/theme';
import { SIZE, TYPE } from '../../ui/tokens';
import { TextBody } from '../bubbles';
import { validHistory } from '../messages/payload';
import { messageOf, type MessageRoute } from './about-message';

const NOBODY = [] as const;

/** The current text of a message and its earlier versions, newest first. */
export function EditHistoryScreen({ route }: ScreenProps<MessageRoute>) {
  useLocale();
  const { background, line, muted } = useTheme();
  useScreenOptions({ title: t('history_title') });
  const found = messageOf(route.params);
  const payload = found?.message.payload;
  if (!found || payload?.t !== 'text') {
    return (
      <Screen>
        <Hint>{t('quote_gone')}</Hint>
      </Screen>
    );
  }
  const { conversation } = found;
  const detail = conversation.info.get().detail;
  const members = detail?.type === 'group' ? detail.members : NOBODY;
  const earlier = validHistory(payload.history).map(({ text, at }) => ({ text, label: formatTime(at) }));
  return (
    <View style={{ flex: 1, overflowY: 'auto', backgroundColor: background }}>
      {[{ text: payload.text, label: t('history_now') }, ...earlier].map(({ text, label }, at) => (
        <View
          key={at}
          style={{
            flex: 'none',
            alignSelf: 'center',
            gap: 4,
            width: '100%',
            maxWidth: SIZE.column,
            padding: '14px 18px',
            borderBottom: `1px solid ${line}`,
          }}
        >
          <Text style={{ color: muted, fontSize: TYPE.preview }}>{label}</Text>
          <TextBody text={text} members={members} me={conversation.me} />
        </View>
      ))}
      {earlier.length === 0 && (
        <View style={{ padding: 24, textAlign: 'center' }}>
          <Hint>{t('history_none')}</Hint>
        </View>
      )}
    </View>
  );
}

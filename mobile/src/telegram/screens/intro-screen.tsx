import { services } from '../../core/services';
import { t } from '../../i18n';
import { useLocale } from '../../i18n/use-locale';
import { Text, View } from '../../ui/kit';
import { Button, Hint, Screen, Title } from '../../ui/screen-kit';
import type { ScreenProps } from '../../ui/stack';
import { useTheme } from '../../ui/theme';
import { markIntroSeen } from '../intro';
import { TelegramIcon } from '../source-mark';

/** Explains what it means to connect Telegram. Shown once, before the first account is added. */
export function TgIntroScreen({ navigation }: ScreenProps) {
  useLocale();
  const { text, accent } = useTheme();
  const go = async () => {
    await markIntroSeen(services().session.user()?.id ?? 0);
    navigation.replace('TgAccounts');
  };
  return (
    <Screen>
      <View style={{ alignItems: 'center' }}>
        <TelegramIcon size={56} color={accent} />
      </View>
      <Title>{t('tg_intro_title')}</Title>
      <Hint>{t('tg_intro_what')}</Hint>
      <Hint>{t('tg_intro_api')}</Hint>
      <Text style={{ fontSize: 15, lineHeight: '21px', fontWeight: 600, color: text }}>{t('tg_intro_encryption')}</Text>
      <Hint>{t('tg_intro_privacy')}</Hint>
      <Button title={t('tg_intro_continue')} onPress={() => void go()} />
    </Screen>
  );
}

import { services } from '../../../core/services';
import { t } from '../../../i18n';
import { useLocale } from '../../../i18n/use-locale';
import { Text } from '../../kit';
import { Button, Hint, Screen, Title } from '../../screen-kit';
import { useTheme } from '../../theme';
import { useStore } from '../../use-store';

export function RecoveryCodesScreen() {
  useLocale();
  const { session } = services();
  const codes = useStore(session.state, (state) => state.recoveryCodes);
  return (
    <Screen>
      <Title>{t('recovery_codes_title')}</Title>
      <Hint>{t('recovery_codes_hint')}</Hint>
      <Text
        style={{
          fontFamily: 'Courier, monospace',
          fontSize: 17,
          lineHeight: '26px',
          whiteSpace: 'pre-wrap',
          userSelect: 'text',
          color: useTheme().text,
        }}
      >
        {codes.join('\n')}
      </Text>
      <Button title={t('done')} onPress={() => session.acknowledgeRecoveryCodes()} />
    </Screen>
  );
}

import { services } from '../../../core/services';
import { t } from '../../../i18n';
import { useLocale } from '../../../i18n/use-locale';
import { Button, ErrorLine, Hint, Screen, Title, useAction } from '../../screen-kit';

export function BiometricOfferScreen() {
  useLocale();
  const { session } = services();
  const { busy, error, run } = useAction();
  return (
    <Screen>
      <Title>{t('desktop_offer_touch_id')}</Title>
      <Hint>{t('biometric_offer_text')}</Hint>
      <ErrorLine text={error} />
      <Button title={t('biometric_offer_yes')} busy={busy} onPress={() => run(() => session.enableBiometrics())} />
      <Button kind="link" title={t('biometric_offer_no')} onPress={() => session.skipBiometrics()} />
    </Screen>
  );
}

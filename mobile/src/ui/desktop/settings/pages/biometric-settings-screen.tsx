import { useEffect } from 'react';
import { services } from '../../../../core/services';
import { t } from '../../../../i18n';
import { useLocale } from '../../../../i18n/use-locale';
import { SettingsRow } from '../../../info-rows';
import { ErrorLine, Hint, useAction } from '../../../screen-kit';
import { Switch } from '../../../switch';
import { useStore } from '../../../use-store';
import { Page } from './page';

export function BiometricSettingsScreen() {
  useLocale();
  const { session } = services();
  const available = useStore(session.state, ({ biometric }) => biometric.available);
  const on = useStore(session.state, ({ biometric, user }) => user !== null && biometric.label?.user_id === user.id);
  const { busy, error, run } = useAction();
  useEffect(() => void session.refreshBiometric().catch(() => {}), [session]);
  // Turning it off leaves the device trusted on the site. It can be removed on the devices page.
  const turn = (next: boolean) => run(() => (next ? session.enableBiometrics() : session.forgetBiometricRecord()));
  const state = on ? t('settings_biometric_on') : t('settings_biometric_off');
  return (
    <Page>
      <SettingsRow
        title={t('settings_nav_biometric')}
        sub={available ? state : t('settings_biometric_unavailable')}
        trailing={
          <Switch
            on={on}
            label={on ? t('settings_biometric_turn_off') : t('settings_biometric_turn_on')}
            disabled={!available || busy}
            onChange={(next) => void turn(next)}
          />
        }
      />
      <ErrorLine text={error} />
      {available && !on && <Hint>{t('settings_biometric_hint')}</Hint>}
    </Page>
  );
}

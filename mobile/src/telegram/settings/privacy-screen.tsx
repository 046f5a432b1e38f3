import { t } from '../../i18n';
import {
  accountTtl,
  getAudience,
  PRIVACY_SETTINGS,
  setAccountTtl,
  setAudience,
  type ChosenAudience,
  type PrivacySetting,
} from '../../tg-core';
import { Text, View } from '../../ui/kit';
import { ErrorLine, Hint, Screen, useAction } from '../../ui/screen-kit';
import { useTheme } from '../../ui/theme';
import { accountPage } from '../account-page';
import { Choice } from '../setting-controls';
import { Blocked } from './blocked';
import { SectionFailure, useSection, type SectionProps } from './section';
import { TwoStepPassword } from './two-step-password';

/** Telegram's privacy settings: who may see and contact the user, the password, and the blocked people. */
export const TgPrivacyScreen = accountPage(({ account }) => {
  const { panel } = useTheme();
  const { client } = account;
  const { error, run } = useAction();
  return (
    <Screen top>
      {/* Stays in view while the user scrolls this long page. */}
      <View style={error ? { position: 'sticky', top: 0, zIndex: 1, padding: '8px 0', backgroundColor: panel } : { display: 'contents' }}>
        <ErrorLine text={error} />
      </View>
      {PRIVACY_SETTINGS.map((setting) => (
        <Audience key={setting} client={client} run={run} setting={setting} />
      ))}
      <Hint>{t('tg_privacy_exceptions')}</Hint>
      <TwoStepPassword client={client} run={run} />
      <TimeToLive client={client} run={run} />
      <Blocked account={account} run={run} />
    </Screen>
  );
});

const AUDIENCES: readonly ChosenAudience[] = ['everybody', 'contacts', 'nobody'];

function Audience({ client, run, setting }: SectionProps & { setting: PrivacySetting }) {
  const { value, failed, set } = useSection(() => getAudience(client, setting));
  const choose = (audience: ChosenAudience) =>
    run(async () => {
      await setAudience(client, setting, audience);
      set(audience);
    });
  return (
    <>
      <Choice
        title={t(`tg_privacy_${setting}`)}
        // Telegram has no option "nobody" for this setting: contacts can always find the user.
        values={setting === 'userPrivacySettingAllowFindingByPhoneNumber' ? AUDIENCES.slice(0, 2) : AUDIENCES}
        current={value}
        name={(audience) => t(`tg_audience_${audience}`)}
        onPick={choose}
      />
      {value === 'custom' && <Hint>{t('tg_audience_custom')}</Hint>}
      <SectionFailure failed={failed} />
    </>
  );
}

const DAYS = [30, 90, 180, 365];

function TimeToLive({ client, run }: SectionProps) {
  const { text } = useTheme();
  const { value, failed, set } = useSection(() => accountTtl(client));
  const choose = (days: number) =>
    run(async () => {
      await setAccountTtl(client, days);
      set(days);
    });
  return (
    <>
      <Choice title={t('tg_ttl_title')} values={DAYS} current={value} name={(days) => t('tg_ttl_days', { days })} onPick={choose}>
        {value !== null && !DAYS.includes(value) && <Text style={{ fontSize: 15, color: text }}>{t('tg_ttl_days', { days: value })}</Text>}
      </Choice>
      <SectionFailure failed={failed} />
    </>
  );
}

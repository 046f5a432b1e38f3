import { t } from '../../../../i18n';
import { useLocale } from '../../../../i18n/use-locale';
import { useAccountViews } from '../../../../telegram';
import { SettingsRow } from '../../../info-rows';
import { View } from '../../../kit';
import { Hint, Screen } from '../../../screen-kit';
import type { ScreenProps } from '../../../stack';
import { Page } from './page';

/** Links to the stored files of each Telegram account. */
export function StorageSettingsScreen({ navigation }: ScreenProps) {
  useLocale();
  const accounts = useAccountViews().filter(({ step }) => step === 'ready');
  if (accounts.length === 0)
    return (
      <Screen top>
        <Hint>{t('settings_storage_none')}</Hint>
      </Screen>
    );
  return (
    <Page>
      <View>
        {accounts.map(({ key, name, phone }) => (
          <SettingsRow
            key={key}
            icon="database"
            title={t('settings_storage_account', { name: name || `+${phone}` })}
            sub={t('settings_sheet_storage_sub')}
            onPress={() => navigation.navigate('TgStorage', { account: key })}
          />
        ))}
      </View>
    </Page>
  );
}

import { t } from '../../i18n';
import { useLocale } from '../../i18n/use-locale';
import { capabilities } from '../../ig-core';
import { SettingsRow } from '../../ui/info-rows';
import { Button, ErrorLine, Screen, useAction } from '../../ui/screen-kit';
import type { ScreenProps } from '../../ui/stack';
import { useMaybe } from '../../ui/use-store';
import { useIgAccounts, useIgSession, useInstagram } from '../hooks';
import { IgSourceMark } from '../marks';
import { AccountHead, askToRemove } from './account-parts';

export function IgAccountSettingsScreen({ route, navigation }: ScreenProps<{ account: string }>) {
  useLocale();
  const { accounts } = useInstagram();
  const { account: key } = route.params;
  const account = useIgAccounts().find((one) => one.key === key);
  const state = useMaybe(useIgSession(key)?.store.state, (value) => value, 'ready');
  const { busy, error, run } = useAction();
  if (!account) return null;
  const { replyWindow, historyLimit, closedAppNotifications } = capabilities(account.kind);
  const remove = async () => {
    await accounts.remove(key);
    navigation.goBack();
  };
  return (
    <Screen top>
      <AccountHead account={account} size={56} />
      <IgSourceMark />
      {replyWindow && <SettingsRow title={t('ig_settings_window')} />}
      {historyLimit !== null && <SettingsRow title={t('ig_settings_history')} />}
      {closedAppNotifications === 'push' && <SettingsRow title={t('ig_settings_notifications')} />}
      {account.kind === 'business' && state === 'reconnect' && (
        <Button title={t('ig_accounts_reconnect')} onPress={() => navigation.navigate('IgConnectBusiness')} />
      )}
      <ErrorLine text={error} />
      <Button kind="danger" title={t('ig_accounts_remove')} busy={busy} onPress={() => askToRemove(account, () => void run(remove))} />
    </Screen>
  );
}

import type { ComponentType } from 'react';
import { t } from '../i18n';
import { useLocale } from '../i18n/use-locale';
import type { TgAccount } from '../tg-core';
import { Hint, Screen } from '../ui/screen-kit';
import type { ScreenProps } from '../ui/stack';
import { useOpenAccount } from './hooks';

export type AccountPageProps = ScreenProps & { account: TgAccount };

/** A page about one account. It is mounted only while the account is signed in: otherwise Telegram refuses all requests. */
export const accountPage = (Page: ComponentType<AccountPageProps>) =>
  function AccountPage(props: ScreenProps<{ account: string }>) {
    useLocale();
    const account = useOpenAccount(props.route.params.account);
    if (!account) return null;
    if (account.isReady) return <Page key={account.key} {...props} account={account} />;
    return (
      <Screen top>
        <Hint>{t('tg_loading')}</Hint>
      </Screen>
    );
  };

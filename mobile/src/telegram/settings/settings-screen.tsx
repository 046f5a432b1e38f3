import { locale, t, type TextKey } from '../../i18n';
import { useLocale } from '../../i18n/use-locale';
import { userName, type TgAccount } from '../../tg-core';
import { nav } from '../../ui/nav';
import { Button, Hint, Screen, Title } from '../../ui/screen-kit';
import type { ScreenProps } from '../../ui/stack';
import { useStore } from '../../ui/use-store';
import { useAccount } from '../hooks';
import { SourceMark } from '../source-mark';

const PAGES: readonly [TextKey, string][] = [
  ['tg_settings_profile', 'TgProfileEdit'],
  ['tg_story_post', 'TgStoryPost'],
  ['tg_settings_privacy', 'TgPrivacy'],
  ['tg_settings_notifications', 'TgNotificationSettings'],
  ['tg_settings_storage', 'TgStorage'],
  ['tg_settings_devices', 'TgDevices'],
];

/** The way to everything that one Telegram account has settings for. */
export function TgSettingsScreen(props: ScreenProps<{ account: string }>) {
  const account = useAccount(props.route.params.account);
  return account && <Settings {...props} account={account} />;
}

function Settings({ navigation, account }: ScreenProps & { account: TgAccount }) {
  useLocale();
  const name = useStore(account.core.revision, () => userName(account.me));
  const language = t(locale() === 'uk' ? 'language_uk' : 'language_en');
  return (
    <Screen top>
      <Title>{name}</Title>
      <SourceMark />
      {PAGES.filter(([, route]) => nav.shows(route)).map(([title, route]) => (
        <Button key={route} kind="secondary" title={t(title)} onPress={() => navigation.navigate(route, { account: account.key })} />
      ))}
      <Button kind="link" title={t('tg_settings_language', { language })} onPress={() => navigation.navigate('Settings')} />
      <Hint>{t('tg_settings_language_hint')}</Hint>
    </Screen>
  );
}

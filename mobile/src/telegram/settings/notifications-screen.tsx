import { useCallback, useEffect, useState } from 'react';
import { t, type TextKey } from '../../i18n';
import { scopeSettings, setScope, type NotifyScope, type ScopeChange, type td } from '../../tg-core';
import { View } from '../../ui/kit';
import { Button, ErrorLine, Hint, Screen, useAction } from '../../ui/screen-kit';
import { SectionTitle } from '../../ui/section-title';
import { accountPage } from '../account-page';
import { Toggle } from '../setting-controls';

const NOTIFY_SCOPES: readonly [NotifyScope, TextKey][] = [
  ['notificationSettingsScopePrivateChats', 'tg_notify_private'],
  ['notificationSettingsScopeGroupChats', 'tg_notify_groups'],
  ['notificationSettingsScopeChannelChats', 'tg_notify_channels'],
];
type Scopes = ReadonlyMap<NotifyScope, td.scopeNotificationSettings>;

/** Turns notifications and their previews on or off for each kind of Telegram chat. */
export const TgNotificationSettingsScreen = accountPage(({ account: { client } }) => {
  const [scopes, setScopes] = useState<Scopes | null>(null);
  const { error, run } = useAction();
  const load = useCallback(async () => {
    const read = NOTIFY_SCOPES.map(async ([scope]) => [scope, await scopeSettings(client, scope)] as const);
    setScopes(new Map(await Promise.all(read)));
  }, [client]);
  useEffect(() => void run(load), [load, run]);

  const change = (scope: NotifyScope, next: ScopeChange) =>
    run(async () => {
      await setScope(client, scope, next);
      const now = await scopeSettings(client, scope);
      setScopes((old) => new Map(old).set(scope, now));
    });
  return (
    <Screen top>
      <Hint>{t('tg_notify_fallback')}</Hint>
      <ErrorLine text={error} />
      {error && !scopes && <Button kind="secondary" title={t('retry')} onPress={() => void run(load)} />}
      {NOTIFY_SCOPES.map(([scope, title]) => {
        const settings = scopes?.get(scope);
        return (
          <View key={scope} role="group" aria-label={t(title)} style={{ flex: 'none' }}>
            <SectionTitle>{t(title)}</SectionTitle>
            <Toggle
              title={t('tg_notify_on')}
              on={!settings?.mute_for}
              disabled={!settings}
              onChange={(on) => void change(scope, { muted: !on })}
            />
            <Toggle
              title={t('tg_notify_preview')}
              on={settings?.show_preview ?? true}
              disabled={!settings}
              onChange={(preview) => void change(scope, { preview })}
            />
          </View>
        );
      })}
    </Screen>
  );
});

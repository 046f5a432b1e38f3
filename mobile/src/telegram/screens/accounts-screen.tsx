import { t } from '../../i18n';
import { useLocale } from '../../i18n/use-locale';
import { MAX_ACCOUNTS, type TgAccounts, type TgAccountView } from '../../tg-core';
import { confirm } from '../../ui/confirm';
import { Pressable, Text, View } from '../../ui/kit';
import { Button, ErrorLine, Hint, Screen, useAction } from '../../ui/screen-kit';
import { useNavigation } from '../../ui/stack';
import { rowStyle, useTheme } from '../../ui/theme';
import { RADIUS } from '../../ui/tokens';
import { useStore } from '../../ui/use-store';
import { watchUser } from '../../ui/user-here';
import { useAccountViews, useTelegram } from '../hooks';
import { OtherPeople } from './other-people';

/** The user's Telegram accounts on this computer. */
export function TgAccountsScreen() {
  useLocale();
  const { accounts, availability } = useTelegram();
  if (accounts) return <Accounts accounts={accounts} />;
  return (
    <Screen top>
      <Hint>{t(!availability.ok && availability.reason === 'no_keys' ? 'tg_no_access' : 'tg_unavailable')}</Hint>
    </Screen>
  );
}

const NOTICES = { duplicate: 'tg_accounts_duplicate', key_lost: 'tg_accounts_key_lost', session_left: 'tg_accounts_session_left' } as const;

function Accounts({ accounts }: { accounts: TgAccounts }) {
  const views = useAccountViews();
  const navigation = useNavigation();
  const notice = useStore(accounts.notice);
  const signedOut = useStore(accounts.signedOut);
  const { busy, error, run } = useAction();

  const add = () =>
    run(async () => {
      const isHere = watchUser();
      const { key } = await accounts.add();
      if (isHere()) navigation.navigate('TgSignIn', { account: key });
    });
  const removeAll = () =>
    confirm(
      { title: t('tg_accounts_remove_all'), message: t('tg_accounts_remove_all_confirm'), action: t('tg_accounts_remove_all') },
      () =>
        void run(async () => {
          for (const { key } of views) await accounts.remove(key);
        }),
    );
  return (
    <Screen top>
      {notice && <Hint>{t(NOTICES[notice])}</Hint>}
      {signedOut !== null && <Hint>{t('tg_signed_out', { name: signedOut })}</Hint>}
      {views.length === 0 && <Hint>{t('tg_accounts_empty')}</Hint>}
      {views.map((view) => (
        <AccountCard key={view.key} view={view} accounts={accounts} />
      ))}
      <ErrorLine text={error} />
      {views.length < MAX_ACCOUNTS ? (
        <Button title={t('tg_accounts_add')} busy={busy} onPress={() => void add()} />
      ) : (
        <Hint>{t('tg_accounts_limit')}</Hint>
      )}
      {views.length > 0 && <Button kind="link" title={t('tg_accounts_remove_all')} onPress={removeAll} />}
      <OtherPeople accounts={accounts} />
    </Screen>
  );
}

interface AccountCardProps {
  view: TgAccountView;
  accounts: TgAccounts;
}

function AccountCard({ view: { key, name, phone, step }, accounts }: AccountCardProps) {
  const { text, muted, line, hover, accent } = useTheme();
  const navigation = useNavigation();
  const several = useAccountViews().length > 1;
  // Removing an account takes long without a network.
  const { busy, error, run } = useAction();
  const active = useStore(accounts.active, (shown) => shown === key) && several;
  const ready = step === 'ready';
  const title = name || t('tg_accounts_unfinished');
  const open = () => (ready ? accounts.switchTo(key) : navigation.navigate('TgSignIn', { account: key }));
  const remove = () =>
    confirm(
      {
        title: t('tg_accounts_remove'),
        message: t('tg_accounts_remove_confirm', { name: name || phone || title }),
        action: t('tg_accounts_remove'),
      },
      () => void run(() => accounts.remove(key)),
    );
  return (
    <View
      role="group"
      aria-label={title}
      style={{ flex: 'none', gap: 10, padding: 12, border: `1px solid ${active ? accent : line}`, borderRadius: RADIUS.card }}
    >
      <Pressable
        aria-label={title}
        aria-pressed={ready ? active : undefined}
        onPress={open}
        style={({ hovered, focused }) => ({
          ...rowStyle(focused, accent),
          flexDirection: 'column',
          alignItems: 'flex-start',
          gap: 2,
          padding: 8,
          borderRadius: RADIUS.control,
          backgroundColor: hovered ? hover : 'transparent',
        })}
      >
        <Text style={{ fontSize: 15, fontWeight: 700, overflowWrap: 'anywhere', color: text }}>{title}</Text>
        {phone && <Text style={{ fontSize: 13, color: muted }}>{`+${phone}`}</Text>}
      </Pressable>
      {ready && (
        <Button kind="secondary" title={t('tg_accounts_devices')} onPress={() => navigation.navigate('TgDevices', { account: key })} />
      )}
      {ready && (
        <Button kind="secondary" title={t('tg_settings_title')} onPress={() => navigation.navigate('TgSettings', { account: key })} />
      )}
      <ErrorLine text={error} />
      <Button kind="danger" title={t('tg_accounts_remove')} busy={busy} onPress={remove} />
    </View>
  );
}

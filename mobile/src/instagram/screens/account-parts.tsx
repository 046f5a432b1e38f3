import { t } from '../../i18n';
import type { IgAccount } from '../../ig-core';
import { confirm } from '../../ui/confirm';
import { Text, View } from '../../ui/kit';
import { useTheme } from '../../ui/theme';
import { IgAvatar } from '../marks';

/** The account's picture, user name and kind. */
export function AccountHead({ account, size }: { account: IgAccount; size: number }) {
  const { text, muted } = useTheme();
  const { username, avatar, kind } = account;
  return (
    <View style={{ flexDirection: 'row', alignItems: 'center', gap: 12 }}>
      <IgAvatar url={avatar} name={username} size={size} />
      <View style={{ flex: 1, gap: 2 }}>
        <Text lines={1} style={{ fontSize: size > 50 ? 18 : 15, fontWeight: 600, color: text }}>
          @{username}
        </Text>
        <Text style={{ fontSize: 13, color: muted }}>{t(`ig_accounts_kind_${kind}`)}</Text>
      </View>
    </View>
  );
}

export const askToRemove = ({ username }: IgAccount, remove: () => void): void =>
  confirm(
    { title: t('ig_accounts_remove'), message: t('ig_accounts_remove_confirm', { name: username }), action: t('ig_accounts_remove') },
    remove,
  );

import { useEffect, useState } from 'react';
import { otherOwnersWithData, ownerMarkStore, wipeOtherOwners } from '../../core/owner-marks';
import { services } from '../../core/services';
import { t } from '../../i18n';
import type { TgAccounts } from '../../tg-core';
import { confirm } from '../../ui/confirm';
import { Text, View } from '../../ui/kit';
import { Button, ErrorLine, Hint, useAction } from '../../ui/screen-kit';
import { useTheme } from '../../ui/theme';
import { RADIUS } from '../../ui/tokens';

const placeOf = (accounts: TgAccounts) => ({ store: ownerMarkStore, accounts, elsewhere: services().instagram.accounts });

async function countOthers(accounts: TgAccounts): Promise<number> {
  const { owner } = accounts;
  const others = owner === null ? [] : await otherOwnersWithData(placeOf(accounts), owner).catch(() => []);
  return others.length;
}

/** Offers to delete the Telegram data of other people who have used this computer. Renders nothing if there is none. */
export function OtherPeople({ accounts }: { accounts: TgAccounts }) {
  const { text, line } = useTheme();
  const { busy, error, run } = useAction();
  const [count, setCount] = useState(0);
  const [progress, setProgress] = useState<{ done: number; total: number } | null>(null);
  useEffect(() => void countOthers(accounts).then(setCount), [accounts]);

  const wipe = async () => {
    const { owner } = accounts;
    try {
      if (owner !== null) await wipeOtherOwners(placeOf(accounts), owner, (done, total) => setProgress({ done, total }));
    } finally {
      setProgress(null);
      setCount(await countOthers(accounts));
    }
  };
  const ask = () =>
    confirm(
      { title: t('tg_accounts_others_remove'), message: t('tg_accounts_others_confirm'), action: t('tg_accounts_others_remove') },
      () => void run(wipe),
    );
  if (count === 0) return null;
  return (
    <View style={{ flex: 'none', gap: 10, padding: 12, border: `1px solid ${line}`, borderRadius: RADIUS.card }}>
      <Text style={{ fontSize: 15, color: text }}>{t('tg_accounts_others', { count })}</Text>
      {progress && <Hint>{t('tg_accounts_others_progress', progress)}</Hint>}
      <ErrorLine text={error} />
      <Button kind="secondary" title={t('tg_accounts_others_remove')} busy={busy} onPress={ask} />
    </View>
  );
}

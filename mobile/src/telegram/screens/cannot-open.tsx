import { t } from '../../i18n';
import type { TgAccount } from '../../tg-core';
import { confirm } from '../../ui/confirm';
import { Button, ErrorLine, Hint, Title, useAction } from '../../ui/screen-kit';
import { useTelegram } from '../hooks';

/** Shown if the local data of an account can't be opened. The user decides whether to delete it. */
export function CannotOpen({ account, damaged }: { account: TgAccount; damaged: boolean }) {
  const { accounts } = useTelegram();
  const { busy, error, run } = useAction();
  const action = t('tg_key_lost_anew');
  const startAnew = () =>
    confirm({ title: action, message: t('tg_key_lost_confirm'), action }, () => void run(async () => accounts?.startAnew(account.key)));
  return (
    <>
      <Title>{t('tg_key_lost_title')}</Title>
      <Hint>{t(damaged ? 'tg_damaged_hint' : 'tg_key_lost_hint')}</Hint>
      <ErrorLine text={error} />
      {damaged && <Button title={t('retry')} busy={busy} onPress={() => void run(() => account.open())} />}
      <Button kind="danger" title={action} busy={busy} onPress={startAnew} />
    </>
  );
}

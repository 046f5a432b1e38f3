import { useState } from 'react';
import { ForwardParts, IntoTeamChat } from '../../chats';
import { t } from '../../i18n';
import type { TgAccount } from '../../tg-core';
import type { ScreenProps } from '../../ui/stack';
import { useAccount } from '../hooks';
import { fetched, type ForwardParams, itemsOf } from './from-telegram';

/** Chooses the team chat that gets copies of Telegram messages. */
export function TgForwardToTessarineScreen(props: ScreenProps<ForwardParams>) {
  const account = useAccount(props.route.params.account);
  return account ? <Forward {...props} account={account} /> : null;
}

function Forward({ account, route, navigation }: ScreenProps<ForwardParams> & { account: TgAccount }) {
  const { chat, messages } = route.params;
  const [parts] = useState(
    () =>
      new ForwardParts(
        () => itemsOf(account, chat, messages),
        (file) => fetched(account, file),
      ),
  );
  return <IntoTeamChat title={t('tg_fwd_to_ours')} sending={t('tg_fwd_sending')} parts={parts} navigation={navigation} />;
}

import { useState } from 'react';
import { ForwardParts, IntoTeamChat } from '../../chats';
import { t } from '../../i18n';
import type { ScreenProps } from '../../ui/stack';
import { useTelegram } from '../hooks';
import { fetched, type ForwardParams, itemsOf } from './from-telegram';

/** Chooses the team chat that gets copies of Telegram messages. */
export function TgForwardToTessarineScreen({ route, navigation }: ScreenProps<ForwardParams>) {
  const { account, chat, messages } = route.params;
  const { accounts } = useTelegram();
  const [parts] = useState(() => {
    const current = () => {
      const found = accounts?.get(account);
      if (!found) throw new Error('Telegram is starting again.');
      return found;
    };
    return new ForwardParts(
      async () => itemsOf(current(), chat, messages),
      async (file) => fetched(current(), chat, file),
    );
  });
  return <IntoTeamChat title={t('tg_fwd_to_ours')} sending={t('tg_fwd_sending')} parts={parts} navigation={navigation} />;
}

import type { TgAccount } from '../../tg-core';
import { ScheduledBar } from '../../ui/scheduled-bar';
import { useNavigation } from '../../ui/stack';
import { useScheduled } from './use-scheduled';

export function TgScheduledBar({ account, chat }: { account: TgAccount; chat: number }) {
  const navigation = useNavigation();
  const { messages } = useScheduled(account.client, chat);
  return <ScheduledBar count={messages.length} onPress={() => navigation.navigate('TgScheduled', { account: account.key, chat })} />;
}

import { ScheduledBar } from '../../../ui/scheduled-bar';
import type { Navigation } from '../../../ui/stack';
import type { Conversation } from '../../conversation/conversation';
import { useScheduled } from './use-scheduled';

export function TeamScheduledBar({ conversation, navigation }: { conversation: Conversation; navigation: Navigation }) {
  const { items } = useScheduled(conversation);
  const failed = items.some((item) => item.row.failed);
  return <ScheduledBar count={items.length} failed={failed} onPress={() => navigation.navigate('Scheduled', { id: conversation.id })} />;
}

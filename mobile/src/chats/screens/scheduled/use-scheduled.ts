import { useCallback, useMemo } from 'react';
import { useStore } from '../../../ui/use-store';
import type { Conversation } from '../../conversation/conversation';
import { useRefresh } from '../use-refresh';
import { outbox } from '../../outbox/current';
import { ScheduledList } from './scheduled-list';

/** The conversation's scheduled messages, kept current. */
export function useScheduled(conversation: Conversation) {
  const list = useMemo(() => new ScheduledList(conversation, outbox()), [conversation]);
  const version = useStore(conversation.scheduledVersion, (count) => count);
  const place = useStore(conversation.info, () => conversation.feedTopic());
  const loadError = useRefresh(useCallback(() => list.load(), [list, version, place]));
  return { list, loadError, items: useStore(list.items, (items) => items), known: useStore(list.known, (known) => known) };
}

import { useCallback, useEffect, useMemo } from 'react';
import { services } from '../../../app/services';
import { useStore } from '../../../ui/use-store';
import type { Conversation } from '../../conversation';
import { useRefresh } from '../use-refresh';
import { ScheduledList } from './scheduled-list';

const ignore = () => {};

/** The conversation's scheduled messages, kept current. `onFailure` must stay the same. */
export function useScheduled(conversation: Conversation, onFailure: (failure: unknown) => void = ignore) {
  const list = useMemo(() => new ScheduledList(conversation), [conversation]);
  const version = useStore(conversation.scheduledVersion, (count) => count);
  const place = useStore(conversation.info, () => conversation.feedTopic());
  const load = useCallback(() => void list.load().catch(onFailure), [list, version, place, onFailure]);
  useRefresh(load);
  // What was announced while nobody listened is lost.
  useEffect(() => services().realtime.onListening(load), [load]);
  return { list, items: useStore(list.items, (items) => items) };
}

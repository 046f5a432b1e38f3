import { useEffect, useMemo, type RefObject } from 'react';
import type { FeedHandle } from '../../../ui/feed';
import { useStore } from '../../../ui/use-store';
import type { MessageFeed } from '../../conversation/feed';
import { withOutgoing } from '../../outbox/bubbles';
import type { OpenPlace } from './open-place';

/** The feed, followed by the messages that are still being sent. */
export function useOutgoing({ conversation, outbox }: OpenPlace): MessageFeed {
  const feed = useStore(conversation.feed);
  const entries = useStore(outbox.entries);
  return useMemo(() => withOutgoing(feed, entries, conversation, outbox), [feed, entries, conversation, outbox]);
}

/** Scrolls to the end when the user sends a message. */
export function useScrollToSent(feed: MessageFeed, list: RefObject<FeedHandle | null>): void {
  const last = feed.messages.at(-1);
  const newest = last?.onItsWay ? last.id : null;
  useEffect(() => {
    if (newest !== null) list.current!.toEnd();
  }, [newest, list]);
}

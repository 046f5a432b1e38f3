import { useEffect } from 'react';
import { Text } from '../../ui/kit';
import { useTheme } from '../../ui/theme';
import { TYPE } from '../../ui/tokens';
import { useStore } from '../../ui/use-store';
import { topicStoreOf } from '../stores';
import type { MessageBodyProps } from './message-body';

/** The topic's name above a message, in a group that shows all of its topics as one chat. */
export function TopicLabel({ message: { topic_id }, ctx: { detail, conversation } }: MessageBodyProps) {
  if (detail.type !== 'group' || detail.forum || topic_id === null) return null;
  return <Label conversationId={conversation.id} topicId={topic_id} />;
}

function Label({ conversationId, topicId }: { conversationId: string; topicId: string }) {
  const { muted } = useTheme();
  const store = topicStoreOf(conversationId);
  const topic = useStore(store.state, ({ rows }) => rows.find(({ id }) => id === topicId));
  useEffect(() => void store.ensureLoaded().catch(() => {}), [store]);
  return topic ? (
    <Text lines={1} style={{ color: muted, fontSize: TYPE.small }}>
      {`${topic.icon} ${topic.title}`}
    </Text>
  ) : null;
}

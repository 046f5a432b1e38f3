import { ApiFailure } from '../../core/api-failure';
import type { ChatEvent } from '../../core/realtime';
import type { MessagePayload, TextPayload } from '../../crypto';
import type { Place } from '../messages/payload';
import type { ConversationDetail, LastMessage } from '../messages/records';

/** The id used here for messages outside every topic. The site has no such topic. */
export const GENERAL = 'general';

export interface Topic {
  id: string;
  title: string;
  icon: string;
  created_by: number | null;
  closed: boolean;
  /** Ascending; null when not pinned. */
  pinned_order: number | null;
  last_message_at: number | null;
  created_at: number;
  unread: number;
  /** Unread mentions of the user. */
  mentions: number;
  muted_until: number | null;
  last: LastMessage | null;
}

/** Whether this member may change settings of the whole chat. */
export const isManager = ({ role }: Pick<ConversationDetail, 'role'>) => role === 'owner' || role === 'admin';

export interface TopicPermissions {
  edit: boolean;
  close: boolean;
  remove: boolean;
  pin: boolean;
  mute: boolean;
}

export function topicPermissions(
  topic: Pick<Topic, 'id' | 'created_by'>,
  detail: Pick<ConversationDetail, 'role'>,
  userId: number,
  noKey = false,
): TopicPermissions {
  if (topic.id === GENERAL || noKey) return { edit: false, close: false, remove: false, pin: false, mute: false };
  const own = isManager(detail) || topic.created_by === userId;
  return { edit: own, close: own, remove: own, pin: isManager(detail), mute: true };
}

/** Whether the topic is closed for this member: managers can still write to it. */
export const topicClosedFor = (topic: Pick<Topic, 'closed'> | null | undefined, detail: Pick<ConversationDetail, 'role'>): boolean =>
  topic?.closed === true && !isManager(detail);

export const refreshesTopics = ({ what }: Pick<ChatEvent, 'what'>): boolean => what === 'topic' || what === 'settings';

const activity = (topic: Topic) => topic.last?.created_at ?? topic.created_at;

function compareTopics(a: Topic, b: Topic): number {
  if (a.pinned_order !== null || b.pinned_order !== null) return (a.pinned_order ?? Infinity) - (b.pinned_order ?? Infinity);
  return activity(b) - activity(a) || (a.id < b.id ? 1 : -1);
}

/** Pinned topics first, then the topics with the latest activity. */
export const sortTopics = <T extends Topic>(topics: readonly T[]): T[] => [...topics].sort(compareTopics);

export const placeTitle = (chatTitle: string, topicTitle?: string | null): string =>
  topicTitle ? `${chatTitle} › ${topicTitle}` : chatTitle;

/** Returns the root of the thread that a chat message was also sent to. */
export function threadOf(payload: unknown): string | null {
  if (typeof payload !== 'object' || payload === null || !('thread' in payload)) return null;
  const { thread } = payload;
  return typeof thread === 'string' && /^[0-9a-z]{26}$/.test(thread) ? thread : null;
}

export const threadCopy = (payload: TextPayload, rootId: string): TextPayload => ({ ...payload, thread: rootId });

export interface ThreadRoot {
  id: string;
  topic_id: string | null;
}

/** Returns the place of a reply in a thread. */
export const threadPlace = (root: ThreadRoot, alsoToChat = false): Place => ({
  ...(root.topic_id ? { topic_id: root.topic_id } : {}),
  thread_root_id: root.id,
  ...(alsoToChat ? { also_to_chat: true } : {}),
});

/** Returns the root of the thread that a group message was written in, for the link below its bubble. */
export const threadLinkRoot = (
  row: { thread_root_id: string | null; payload: MessagePayload | null },
  detail: Pick<ConversationDetail, 'type'>,
): string | null => (row.thread_root_id === null && detail.type === 'group' ? threadOf(row.payload) : null);

/** A forum opened without a topic shows the list of its topics instead, unless it is opened for a group call. */
export const opensTopicList = (
  detail: Pick<ConversationDetail, 'type' | 'forum'>,
  topic: string | null | undefined,
  groupCall = false,
): boolean => detail.type === 'group' && detail.forum && !topic && !groupCall;

/** Whether the screen's topic was deleted on the site. */
export const topicGone = (failure: unknown, topic: string | null | undefined): boolean =>
  failure instanceof ApiFailure && failure.code === 'not_found' && Boolean(topic) && topic !== GENERAL;

import type { td, TgAccount } from '../../tg-core';

const PAGE = 50;

/** The offset of the next page of messages; empty or 0 if there is none. */
export type PageMark = string | number;

export interface FoundPage {
  messages: readonly td.message[];
  next: PageMark;
}

export interface FoundChats {
  /** The user's own chats. */
  mine: readonly number[];
  public: readonly number[];
}

/** A chat, or one topic or thread of it. */
export interface SearchPlace {
  chat: number;
  topic?: number | undefined;
  thread?: number | undefined;
}

/** Finds chats by name. `onKnown` gets those that TDLib knows before the server has answered. */
export async function searchChats(
  { client }: Pick<TgAccount, 'client'>,
  text: string,
  onKnown: (ids: readonly number[]) => void = () => {},
): Promise<FoundChats> {
  const query = text.trim();
  if (!query) return { mine: [], public: [] };
  const ids = (found: Promise<td.chats>) =>
    found.then(
      ({ chat_ids }) => chat_ids,
      () => [],
    );
  const here = ids(client.invoke({ '@type': 'searchChats', query, limit: PAGE }));
  void here.then(onKnown);
  const [known, loaded, others] = await Promise.all([
    here,
    ids(client.invoke({ '@type': 'searchChatsOnServer', query, limit: PAGE })),
    ids(client.invoke({ '@type': 'searchPublicChats', query })),
  ]);
  const mine = new Set([...known, ...loaded]);
  return { mine: [...mine], public: others.filter((id) => !mine.has(id)) };
}

/** One page of messages from all chats of the main list. */
export async function searchMessages({ client }: Pick<TgAccount, 'client'>, text: string, offset: PageMark = ''): Promise<FoundPage> {
  const { messages, next_offset } = await client.invoke({
    '@type': 'searchMessages',
    chat_list: { '@type': 'chatListMain' },
    query: text.trim(),
    offset: String(offset || ''),
    limit: PAGE,
    min_date: 0,
    max_date: 0,
  });
  return { messages, next: next_offset };
}

/** One page of messages from one chat. */
export async function searchChatMessages(
  { client, chats }: Pick<TgAccount, 'client' | 'chats'>,
  { chat, topic, thread }: SearchPlace,
  text: string,
  from: PageMark = 0,
): Promise<FoundPage> {
  const query = text.trim();
  if (!query) return { messages: [], next: 0 };
  // Secret messages are stored only on this computer, so TDLib has a separate search for them.
  if (chats.kind(chat) === 'secret') {
    const secret = { '@type': 'searchSecretMessages', chat_id: chat, query, offset: String(from || ''), limit: PAGE } as const;
    const { messages, next_offset } = await client.invoke(secret);
    return { messages, next: next_offset };
  }
  const topic_id = topicFilter(topic, thread);
  const { messages, next_from_message_id } = await client.invoke({
    '@type': 'searchChatMessages',
    chat_id: chat,
    ...(topic_id && { topic_id }),
    query,
    from_message_id: Number(from),
    offset: 0,
    limit: PAGE,
  });
  return { messages, next: next_from_message_id };
}

function topicFilter(topic: number | undefined, thread: number | undefined): td.MessageTopic | null {
  if (topic !== undefined) return { '@type': 'messageTopicForum', forum_topic_id: topic };
  return thread === undefined ? null : { '@type': 'messageTopicThread', message_thread_id: thread };
}

/** The id of the topic "General". Messages of a forum that name no topic belong to it. */
const GENERAL = 1;

/** The topic whose chat shows the message; undefined outside a forum. */
export function topicOf({ chats }: Pick<TgAccount, 'chats'>, { chat_id, topic_id }: td.message): number | undefined {
  if (topic_id?.['@type'] === 'messageTopicForum') return topic_id.forum_topic_id;
  return chats.isForum(chat_id) ? GENERAL : undefined;
}

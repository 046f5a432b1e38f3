import { createStore, type Store } from '../../core/store';
import type { td, TdClient, TdUpdate } from '../../tg-core';

const PAGE = 50;

export interface ForumTopicsState {
  topics: readonly td.forumTopic[];
  /** Whether the last page has been loaded. */
  complete: boolean;
}

const timeOf = ({ last_message, info }: td.forumTopic): number => last_message?.date ?? info.creation_date;

export const sortTopics = (topics: readonly td.forumTopic[]): td.forumTopic[] =>
  topics.toSorted((one, other) => Number(other.is_pinned) - Number(one.is_pinned) || timeOf(other) - timeOf(one));

/** The topics of one Telegram forum. */
export class ForumTopics {
  readonly state: Store<ForumTopicsState> = createStore<ForumTopicsState>({ topics: [], complete: false });
  readonly #client: TdClient;
  readonly #chatId: number;
  #cursor = { offset_date: 0, offset_message_id: 0, offset_forum_topic_id: 0 };
  #loading = false;
  /** The topics that are being refreshed. True if another refresh must follow, because the topic has changed since. */
  readonly #asked = new Map<number, boolean>();

  constructor(client: TdClient, chatId: number) {
    this.#client = client;
    this.#chatId = chatId;
  }

  /** Keeps what is loaded up to date, until the returned function is called. */
  follow = (): (() => void) => this.#client.onUpdate((update) => this.#apply(update));

  /** Loads the next page. */
  async load(): Promise<void> {
    if (this.#loading || this.state.get().complete) return;
    this.#loading = true;
    try {
      const page = { '@type': 'getForumTopics', chat_id: this.#chatId, query: '', limit: PAGE, ...this.#cursor } as const;
      const answer = await this.#client.invoke(page);
      this.#cursor = {
        offset_date: answer.next_offset_date,
        offset_message_id: answer.next_offset_message_id,
        offset_forum_topic_id: answer.next_offset_forum_topic_id,
      };
      this.state.set(({ topics: held }) => {
        const known = new Set(held.map(({ info }) => info.forum_topic_id));
        const topics = sortTopics([...held, ...answer.topics.filter(({ info }) => !known.has(info.forum_topic_id))]);
        const isEnd = answer.topics.length === 0 || answer.next_offset_forum_topic_id === 0 || topics.length >= answer.total_count;
        return { topics, complete: isEnd };
      });
    } finally {
      this.#loading = false;
    }
  }

  #apply(update: TdUpdate): void {
    switch (update['@type']) {
      case 'updateForumTopicInfo':
        if (update.info.chat_id === this.#chatId) this.#replace(update.info.forum_topic_id, (topic) => ({ ...topic, info: update.info }));
        return;
      case 'updateForumTopic': {
        const { '@type': _, chat_id, forum_topic_id: id, ...changes } = update;
        const held = this.#held(id);
        // TDLib also sends this update, unchanged, for every topic that it returns.
        const isNews = held && Object.entries(changes).some(([name, value]) => !same(held[name as keyof td.forumTopic], value));
        if (chat_id !== this.#chatId || !isNews) return;
        this.#replace(id, (topic) => ({ ...topic, ...changes }));
        return void this.#refresh(id);
      }
      case 'updateNewMessage':
      case 'updateMessageSendSucceeded': {
        const { chat_id, topic_id: topic } = update.message;
        if (chat_id !== this.#chatId) return;
        // A message without a topic belongs to "General".
        const general = this.state.get().topics.find(({ info }) => info.is_general)?.info.forum_topic_id;
        const id = topic?.['@type'] === 'messageTopicForum' ? topic.forum_topic_id : general;
        if (id !== undefined) void this.#refresh(id);
      }
    }
  }

  /** Loads a topic again. Updates don't include its unread count and its last message. */
  async #refresh(id: number): Promise<void> {
    if (!this.#held(id)) return;
    if (this.#asked.has(id)) return void this.#asked.set(id, true);
    do {
      this.#asked.set(id, false);
      const request = { '@type': 'getForumTopic', chat_id: this.#chatId, forum_topic_id: id } as const;
      const found = await this.#client.invoke(request).catch(() => null);
      if (found) this.#replace(id, () => found);
    } while (this.#asked.get(id));
    this.#asked.delete(id);
  }

  #held = (id: number) => this.state.get().topics.find(({ info }) => info.forum_topic_id === id);

  #replace(id: number, change: (topic: td.forumTopic) => td.forumTopic): void {
    if (!this.#held(id)) return;
    const changed = (topic: td.forumTopic) => (topic.info.forum_topic_id === id ? change(topic) : topic);
    this.state.set((old) => ({ ...old, topics: sortTopics(old.topics.map(changed)) }));
  }
}

const same = (one: unknown, other: unknown): boolean => JSON.stringify(one) === JSON.stringify(other);

/** Returns the message to mark as read if every topic is read but the forum still has an unread count. Otherwise returns null. */
export function forumCatchUp(chat: td.chat | undefined, { topics, complete }: ForumTopicsState): number | null {
  if (!chat || chat.unread_count === 0 || !complete || topics.length === 0) return null;
  if (topics.some((topic) => topic.unread_count > 0 || topic.unread_mention_count > 0)) return null;
  const newest = Math.max(...topics.map(({ last_message }) => last_message?.id ?? 0));
  const last = chat.last_message?.id ?? 0;
  return newest === 0 || last === 0 || last > newest ? null : last;
}

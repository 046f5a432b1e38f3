import { createObservable } from '../core/store';
import type * as td from './td';
import type { TdClient, TdUpdate } from './td-client';

/** How long an action is shown after its last update. */
const CURRENT_MS = 6000;
/** The minimum time between two "typing" notices that we send, for each chat or topic. */
const TOLD_MS = 5000;

export interface TypingEntry {
  sender: td.MessageSender;
  /** Such as "chatActionTyping". */
  action: td.ChatAction['@type'];
}

const senderKey = (sender: td.MessageSender): string =>
  sender['@type'] === 'messageSenderUser' ? `u${sender.user_id}` : `c${sender.chat_id}`;

function topicKey(topic: td.MessageTopic | null | undefined): string {
  if (!topic) return '';
  switch (topic['@type']) {
    case 'messageTopicForum':
      return `f${topic.forum_topic_id}`;
    case 'messageTopicThread':
      return `t${topic.message_thread_id}`;
    default:
      return topic['@type'];
  }
}

/** Who is typing or recording, and where. */
export class Typing {
  readonly revision = createObservable(0);
  readonly #chats = new Map<number, Map<string, TypingEntry & { until: number }>>();
  readonly #told = new Map<string, number>();

  apply(update: TdUpdate, now = Date.now()): void {
    if (update['@type'] !== 'updateChatAction') return;
    const { chat_id, sender_id: sender, action } = update;
    const entries = this.#chats.get(chat_id) ?? new Map<string, TypingEntry & { until: number }>();
    this.#chats.set(chat_id, entries);
    if (action['@type'] === 'chatActionCancel') entries.delete(senderKey(sender));
    else entries.set(senderKey(sender), { sender, action: action['@type'], until: now + CURRENT_MS });
    this.revision.set((old) => old + 1);
  }

  /** Returns the current actions in a chat. `revision` isn't raised when one expires, so call this at every render. */
  current(chat: number, now = Date.now()): TypingEntry[] {
    return [...(this.#chats.get(chat)?.values() ?? [])]
      .filter(({ until }) => until > now)
      .map(({ sender, action }) => ({ sender, action }));
  }

  /** Tells the others that the user is typing. */
  async send(client: TdClient, chat: number, topic: td.MessageTopic | null = null, now = Date.now()): Promise<void> {
    const place = `${chat}:${topicKey(topic)}`;
    if (now - (this.#told.get(place) ?? -Infinity) < TOLD_MS) return;
    this.#told.set(place, now);
    const action = { '@type': 'chatActionTyping' } as const;
    await client
      .invoke({ '@type': 'sendChatAction', chat_id: chat, ...(topic && { topic_id: topic }), business_connection_id: '', action })
      .catch(() => {});
  }
}

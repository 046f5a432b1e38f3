import type * as td from './td';

/** What of a chat's messages is loaded. */
export interface HistoryState {
  /** By id, the lowest first. */
  messages: readonly td.message[];
  hasOlder: boolean;
  /** The window was opened around a message and doesn't reach the newest yet. */
  hasNewer: boolean;
  loading: boolean;
  /** Another number for every window opened: the list starts anew there, around a message or at the end. */
  opened: { readonly number: number; readonly around: number | null };
}

export const EMPTY_HISTORY: HistoryState = {
  messages: [],
  hasOlder: true,
  hasNewer: false,
  loading: false,
  opened: { number: 0, around: null },
};

/** What a window of messages shows: a whole chat, a topic of a forum or the thread under a message. */
export type HistorySource = { kind: 'chat' } | { kind: 'topic'; topicId: number } | { kind: 'thread'; messageId: number };

/** Both lists by id; of a message in both, the second one's copy. */
export function mergeById(one: readonly td.message[], other: readonly td.message[]): readonly td.message[] {
  if (other.length === 0) return one;
  const all = new Map([...one, ...other].map((message) => [message.id, message]));
  return [...all.values()].sort((a, b) => a.id - b.id);
}

/** Whether a message stands in the window. One that waits for its time stands in none. */
export function belongsTo(message: td.message, chatId: number, source: HistorySource): boolean {
  if (message.chat_id !== chatId || message.scheduling_state) return false;
  const { topic_id: topic } = message;
  if (source.kind === 'chat') return true;
  if (source.kind === 'topic') return topic?.['@type'] === 'messageTopicForum' && topic.forum_topic_id === source.topicId;
  return message.id === source.messageId || (topic?.['@type'] === 'messageTopicThread' && topic.message_thread_id === source.messageId);
}

type Fields = { [Field in keyof td.message]?: td.message[Field] | undefined };

/** The window with other fields of one message. */
export const patch = (state: HistoryState, id: number, fields: Fields): HistoryState => {
  const at = state.messages.findIndex((message) => message.id === id);
  if (at < 0) return state;
  return { ...state, messages: state.messages.with(at, { ...state.messages[at]!, ...fields } as td.message) };
};

/** The window after an update; the very same one when the update says nothing about it. */
export function foldUpdate(state: HistoryState, update: td.AnyUpdate, chatId: number, source: HistorySource): HistoryState {
  const isHere = 'chat_id' in update && update.chat_id === chatId;
  switch (update['@type']) {
    case 'updateNewMessage':
      // Beyond a window that ends earlier it would leave a hole.
      if (state.hasNewer || !belongsTo(update.message, chatId, source)) return state;
      return { ...state, messages: mergeById(state.messages, [update.message]) };
    case 'updateMessageSendSucceeded':
    case 'updateMessageSendFailed': {
      const { message, old_message_id: old } = update;
      if (!belongsTo(message, chatId, source)) return state;
      return {
        ...state,
        messages: mergeById(
          state.messages.filter(({ id }) => id !== old),
          [message],
        ),
      };
    }
    case 'updateMessageContent': {
      const { message_id, new_content: content } = update;
      // What has gone has no time left, which the library says only when it is asked.
      const isOver = content['@type'].startsWith('messageExpired');
      return isHere ? patch(state, message_id, { content, ...(isOver && { self_destruct_in: 0 }) }) : state;
    }
    case 'updateMessageEdited':
      return isHere ? patch(state, update.message_id, { edit_date: update.edit_date, reply_markup: update.reply_markup }) : state;
    case 'updateMessageInteractionInfo':
      return isHere ? patch(state, update.message_id, { interaction_info: update.interaction_info }) : state;
    case 'updateMessageIsPinned':
      return isHere ? patch(state, update.message_id, { is_pinned: update.is_pinned }) : state;
    case 'updateMessageMentionRead':
      return isHere ? patch(state, update.message_id, { contains_unread_mention: false }) : state;
    case 'updateDeleteMessages': {
      // The library also forgets messages that still exist.
      if (!isHere || !update.is_permanent) return state;
      const messages = state.messages.filter(({ id }) => !update.message_ids.includes(id));
      return messages.length === state.messages.length ? state : { ...state, messages };
    }
    default:
      return state;
  }
}

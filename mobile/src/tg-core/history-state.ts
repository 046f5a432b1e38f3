import type * as td from './td';

/** The loaded part of a chat's messages. The comments call it the window. */
export interface HistoryState {
  /** By id, the lowest first. */
  messages: readonly td.message[];
  hasOlder: boolean;
  /** The window was opened around an older message, and the newest messages aren't loaded yet. */
  hasNewer: boolean;
  loading: boolean;
  /** `number` changes each time another window of the history is opened. The list then starts at `around`, or at the end. */
  opened: { readonly number: number; readonly around: number | null };
}

export const EMPTY_HISTORY: HistoryState = {
  messages: [],
  hasOlder: true,
  hasNewer: false,
  loading: false,
  opened: { number: 0, around: null },
};

/** The messages that a window can contain: those of a chat, of a forum topic, or of the thread under a message. */
export type HistorySource = { kind: 'chat' } | { kind: 'topic'; topicId: number } | { kind: 'thread'; messageId: number };

/** Merges two lists by id. For a message in both, the second list's copy is used. */
export function mergeById(one: readonly td.message[], other: readonly td.message[]): readonly td.message[] {
  if (other.length === 0) return one;
  const all = new Map([...one, ...other].map((message) => [message.id, message]));
  return [...all.values()].sort((a, b) => a.id - b.id);
}

/** Whether a message belongs to the window. Scheduled messages belong to none. */
export function belongsTo(message: td.message, chatId: number, source: HistorySource): boolean {
  if (message.chat_id !== chatId || message.scheduling_state) return false;
  const { topic_id: topic } = message;
  if (source.kind === 'chat') return true;
  if (source.kind === 'topic') return topic?.['@type'] === 'messageTopicForum' && topic.forum_topic_id === source.topicId;
  return message.id === source.messageId || (topic?.['@type'] === 'messageTopicThread' && topic.message_thread_id === source.messageId);
}

type Fields = { [Field in keyof td.message]?: td.message[Field] | undefined };

/** Returns the state with changed fields of one message. */
export const patch = (state: HistoryState, id: number, fields: Fields): HistoryState => {
  const at = state.messages.findIndex((message) => message.id === id);
  if (at < 0) return state;
  return { ...state, messages: state.messages.with(at, { ...state.messages[at]!, ...fields } as td.message) };
};

/** Applies an update. Returns the same object if the update doesn't concern the window. */
export function foldUpdate(state: HistoryState, update: td.AnyUpdate, chatId: number, source: HistorySource): HistoryState {
  const isHere = 'chat_id' in update && update.chat_id === chatId;
  switch (update['@type']) {
    case 'updateNewMessage':
      // If the newest messages aren't loaded, this one would leave a gap.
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
      // An expired message has no time left. TDLib doesn't send this with the update.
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
      // Without `is_permanent` the messages still exist: TDLib has only removed them from its cache.
      if (!isHere || !update.is_permanent) return state;
      const messages = state.messages.filter(({ id }) => !update.message_ids.includes(id));
      return messages.length === state.messages.length ? state : { ...state, messages };
    }
    default:
      return state;
  }
}

import { belongsTo, type HistorySource, EMPTY_TEXT, type td, type TdUpdate, type EditableText, editableTextOf } from '../../tg-core';

export const textIn = (draft: td.draftMessage | null) => (draft && 'text' in draft.content ? draft.content.text : null);

/** Detects what the user's other devices do with the draft of a chat or a topic. */
export class OtherDevicesDraft {
  readonly #chatId: number;
  readonly #source: HistorySource;
  /** When the last draft was saved, by Telegram's clock. */
  #date = 0;
  #isDeleted = false;
  /** The last message that was sent from another device. */
  #sent: td.message | null = null;

  constructor(chatId: number, source: HistorySource) {
    this.#chatId = chatId;
    this.#source = source;
  }

  /**
   * Returns the text that replaces `text` in the field, or null to keep it. `text` must have no unsaved changes. It is replaced only if
   * another device has added to it, or has sent it.
   */
  replacementFor(update: TdUpdate, text: string): EditableText | null {
    if (this.#isOfDraft(update)) {
      const { draft_message: draft } = update;
      this.#isDeleted = !draft;
      if (draft) {
        this.#date = draft.date;
        const longer = textIn(draft);
        return longer && longer.text !== text && longer.text.startsWith(text) ? longer : null;
      }
    } else if (update['@type'] === 'updateNewMessage' && this.#isFromElsewhere(update.message)) this.#sent = update.message;
    else return null;
    // The update about the sent message may arrive before or after the deletion of its draft.
    const sent = this.#isDeleted && this.#sent && this.#sent.date >= this.#date ? editableTextOf(this.#sent.content) : null;
    const begun = text.trim();
    return begun !== '' && sent?.text.startsWith(begun) ? EMPTY_TEXT : null;
  }

  #isOfDraft(update: TdUpdate): update is td.updateChatDraftMessage | td.updateForumTopic {
    const source = this.#source;
    if (source.kind === 'chat') return update['@type'] === 'updateChatDraftMessage' && update.chat_id === this.#chatId;
    if (source.kind !== 'topic' || update['@type'] !== 'updateForumTopic') return false;
    return update.chat_id === this.#chatId && update.forum_topic_id === source.topicId;
  }

  #isFromElsewhere(message: td.message): boolean {
    return message.is_outgoing && !message.sending_state && belongsTo(message, this.#chatId, this.#source);
  }
}

import { type ChatHistory, cut, trimmed, editableTextOf } from '../../tg-core';
import { type DraftField, stateOfDraft, type DraftContent } from './draft-field';

/** A text that was being sent when TDLib crashed. It has returned to the field, but may have been sent. */
export interface MaybeSentText {
  sent: DraftContent;
  /** The text as Telegram stores it, with its Markdown converted. */
  text: string;
  /** The id of the chat's last message before the text was sent. The sent message has a higher id. */
  after: number;
}

/** Removes the text from the field if it was sent after all. Resolves to true if it was removed. */
export async function removeIfSent({ sent, text, after }: MaybeSentText, chat: ChatHistory, { state }: DraftField): Promise<boolean> {
  const newest = await chat.page(0, 0, 10).catch(() => []);
  if (!newest.some(({ id, is_outgoing, content }) => id > after && is_outgoing && editableTextOf(content)?.text === text)) return false;
  const { context, ...written } = state.get();
  const isThere = written.text === sent.text || written.text.startsWith(`${sent.text}\n\n`);
  if (!isThere || context?.kind === 'edit') return false;
  const since = trimmed(cut(written, sent.text.length, written.text.length));
  state.set(stateOfDraft({ ...since, context: context === sent.context ? null : context }));
  return true;
}

import { type ChatHistory, cut, trimmed, writtenOf } from '../../tg-core';
import { type DraftField, filled, type Kept } from './draft-field';

/** Handed over as the library was lost, and so back in the field: it may have gone out all the same. */
export interface DoubtfulText {
  sent: Kept;
  /** Its words as Telegram has them. */
  text: string;
  /** If it has gone out, then as a message after this one. */
  after: number;
}

/** Takes words out of the field again that have gone out after all, and yields whether it did. */
export async function takeOutSent({ sent, text, after }: DoubtfulText, chat: ChatHistory, { state }: DraftField): Promise<boolean> {
  const newest = await chat.page(0, 0, 10).catch(() => []);
  if (!newest.some(({ id, is_outgoing, content }) => id > after && is_outgoing && writtenOf(content)?.text === text)) return false;
  const { context, ...written } = state.get();
  const isThere = written.text === sent.text || written.text.startsWith(`${sent.text}\n\n`);
  if (!isThere || context?.kind === 'edit') return false;
  const since = trimmed(cut(written, sent.text.length, written.text.length));
  state.set(filled({ ...since, context: context === sent.context ? null : context }));
  return true;
}

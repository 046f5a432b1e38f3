import type { IgDirectMessage } from './records';

/** The message that the user is writing in a thread. */
export interface IgDraft {
  text: string;
  selection: { start: number; end: number };
  replyTo: IgDirectMessage | null;
}

export const newDraft = (text: string, replyTo: IgDirectMessage | null = null): IgDraft => ({
  text,
  selection: { start: text.length, end: text.length },
  replyTo,
});

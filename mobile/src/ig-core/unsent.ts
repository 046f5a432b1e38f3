import { oneAfterAnother } from '../core/in-turn';
import { utf8Length } from '../crypto';
import type { IgAccountStore } from './account-store';
import { type Json, parseJson } from './graph';
import { type IgDirectMessage, type IgTrace, ownMessage } from './records';

/** One value of the device's store holds no more. */
const MOST_BYTES = 64 * 1024;

function recordOf({ id, threadId, from, at, text, replyTo, trace }: IgDirectMessage): string {
  return JSON.stringify({ id, threadId, from, at, text, replyTo, trace: trace && { ...trace, others: [...trace.others] } });
}

/** The newest first, as far as there is room. Without its file, a photo or a video can't be sent again. */
function textOf(messages: readonly IgDirectMessage[]): string {
  let room = MOST_BYTES - 2;
  const fits = (record: string) => {
    const size = utf8Length(record) + 1;
    if (size > room) return false;
    room -= size;
    return true;
  };
  const texts = messages.filter(({ attachments }) => attachments.length === 0);
  const newestFirst = texts.toSorted((one, other) => other.at - one.at);
  return `[${newestFirst.map(recordOf).filter(fits).join()}]`;
}

function traceFrom(record: unknown): IgTrace {
  const { since, at, others } = record as Json;
  return { since: Number(since), at: Number(at), others: new Set(Array.isArray(others) ? others.map(String) : []) };
}

function messageFrom(record: unknown): IgDirectMessage {
  const { id, threadId, from, at, text, replyTo, trace } = Object(record) as Json;
  const words = { kind: 'text' as const, text: String(text), ...(typeof replyTo === 'string' && { replyTo }) };
  const own = { id: String(id), from: String(from), at: Number(at) };
  return { ...ownMessage(String(threadId), words, own), trace: trace ? traceFrom(trace) : undefined };
}

/** What the device has kept. Null means that there is nothing, undefined that it can't be read. */
export type KeptUnsent = string | null | undefined;

export function unsentIn(kept: KeptUnsent): IgDirectMessage[] {
  const records = parseJson(kept ?? '');
  return Array.isArray(records) ? records.map(messageFrom) : [];
}

/**
 * Keeps the texts that an account has yet to send, so that they outlive the app. What can't be read isn't written over. Yields a
 * wait for all of them to be kept.
 */
export function followUnsent(store: IgAccountStore, kept: KeptUnsent, write: (text: string) => Promise<void>): () => Promise<void> {
  if (kept === undefined) return async () => {};
  let known = kept ?? '[]';
  const inTurn = oneAfterAnother();
  const save = () =>
    inTurn(async () => {
      const text = textOf(store.unsent.get());
      if (text === known) return;
      await write(text);
      known = text;
    }).catch(() => {
      // What can't be kept is sent all the same, and written with the next change.
    });
  store.unsent.subscribe(() => void save());
  return save;
}

import { oneAfterAnother } from '../core/in-turn';
import { createStore, type Store } from '../core/store';
import { utf8Length } from '../crypto';
import type { IgAccountStore } from './account-store';
import { type IgDraft, written } from './draft';
import { type Json, parseJson } from './graph';
import { type IgAttachment, type IgDirectMessage, type IgTrace, ownMessage } from './records';

/** One value of the device's store holds no more. */
const MOST_BYTES = 64 * 1024;

/** Of a photo or a video only that there was one: its file isn't kept. */
function recordOf({ id, threadId, from, at, text, attachments: [file], replyTo, trace }: IgDirectMessage): string {
  const told = trace && { ...trace, others: [...trace.others] };
  return JSON.stringify({ id, threadId, from, at, text, file: file?.type, replyTo, trace: told });
}

/** Half-written words stand among the messages. */
function draftRecordOf([threadId, draft]: readonly [string, Store<IgDraft>]): string[] {
  const { text, replyTo } = draft.get();
  return text === '' ? [] : [JSON.stringify({ draft: true, threadId, text, replyTo: replyTo && { ...replyTo, trace: undefined } })];
}

/** The newest first, as far as there is room. */
function textOf({ unsent, drafts }: IgAccountStore): string {
  let room = MOST_BYTES - 2;
  const fits = (record: string) => {
    const size = utf8Length(record) + 1;
    if (size > room) return false;
    room -= size;
    return true;
  };
  const newestFirst = unsent.get().toSorted((one, other) => other.at - one.at);
  return `[${[...newestFirst.map(recordOf), ...[...drafts].flatMap(draftRecordOf)].filter(fits).join()}]`;
}

function traceFrom(record: unknown): IgTrace {
  const { since, at, others } = record as Json;
  return { since: Number(since), at: Number(at), others: new Set(Array.isArray(others) ? others.map(String) : []) };
}

function messageFrom({ id, threadId, from, at, text, file, replyTo, trace }: Json): IgDirectMessage {
  const words = { kind: 'text' as const, text: String(text), ...(typeof replyTo === 'string' && { replyTo }) };
  const own = { id: String(id), from: String(from), at: Number(at) };
  const attachments = file === 'image' || file === 'video' ? [{ type: file, url: null, preview: null } satisfies IgAttachment] : [];
  return { ...ownMessage(String(threadId), words, own), attachments, trace: trace ? traceFrom(trace) : undefined };
}

/** What the device has kept. Null means that there is nothing, undefined that it can't be read. */
export type KeptUnsent = string | null | undefined;

function recordsIn(kept: KeptUnsent): Json[] {
  const records = parseJson(kept ?? '');
  return Array.isArray(records) ? records.map((record) => Object(record) as Json) : [];
}

export const unsentIn = (kept: KeptUnsent): IgDirectMessage[] => recordsIn(kept).flatMap((one) => (one['draft'] ? [] : [messageFrom(one)]));

export const draftsIn = (kept: KeptUnsent): [thread: string, Store<IgDraft>][] =>
  recordsIn(kept).flatMap(({ draft, threadId, text, replyTo }) =>
    draft ? [[String(threadId), createStore(written(String(text), (replyTo as IgDirectMessage | null) ?? null))]] : [],
  );

/**
 * Keeps what an account has yet to send, so that it outlives the app. What can't be read isn't written over. Yields a wait for all
 * of it to be kept, and what is being written with it.
 */
export function followUnsent(store: IgAccountStore, kept: KeptUnsent, write: (text: string) => Promise<void>): () => Promise<void> {
  if (kept === undefined) return async () => {};
  let known = kept ?? '[]';
  const inTurn = oneAfterAnother();
  const save = () =>
    inTurn(async () => {
      const text = textOf(store);
      if (text === known) return;
      await write(text);
      known = text;
    }).catch(() => {
      // What can't be kept is sent all the same, and written with the next change.
    });
  store.unsent.subscribe(() => void save());
  return save;
}

import { oneAfterAnother } from '../core/in-turn';
import { createStore, type Store } from '../core/store';
import { utf8Length } from '../crypto';
import type { IgAccountStore } from './account-store';
import { type IgDraft, newDraft } from './draft';
import { type Json, parseJson } from './graph';
import { type IgAttachment, type IgDirectMessage, type IgTrace, ownMessage } from './records';

/** The device's storage refuses longer values. */
const MOST_BYTES = 64 * 1024;

/** Only the type of a photo or video is stored, not the file. */
function recordOf({ id, threadId, from, at, text, attachments: [file], replyTo, trace }: IgDirectMessage): string {
  const told = trace && { ...trace, others: [...trace.others] };
  return JSON.stringify({ id, threadId, from, at, text, file: file?.type, replyTo, trace: told });
}

/** Drafts are stored in the same list as the messages. */
function draftRecordOf([threadId, draft]: readonly [string, Store<IgDraft>]): string[] {
  const { text, replyTo } = draft.get();
  return text === '' ? [] : [JSON.stringify({ draft: true, threadId, text, replyTo: replyTo && { ...replyTo, trace: undefined } })];
}

/** The newest messages come first. Those beyond the size limit are left out. */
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

/** The stored text. Null means that nothing is stored, undefined that it can't be read. */
export type StoredUnsent = string | null | undefined;

function recordsIn(kept: StoredUnsent): Json[] {
  const records = parseJson(kept ?? '');
  return Array.isArray(records) ? records.map((record) => Object(record) as Json) : [];
}

export const unsentIn = (kept: StoredUnsent): IgDirectMessage[] =>
  recordsIn(kept).flatMap((one) => (one['draft'] ? [] : [messageFrom(one)]));

export const draftsIn = (kept: StoredUnsent): [thread: string, Store<IgDraft>][] =>
  recordsIn(kept).flatMap(({ draft, threadId, text, replyTo }) =>
    draft ? [[String(threadId), createStore(newDraft(String(text), (replyTo as IgDirectMessage | null) ?? null))]] : [],
  );

/**
 * Stores an account's unsent messages at every change, so that they survive a restart. Stored text that can't be read is not overwritten.
 * Returns a function that also stores the drafts, and resolves when that is done.
 */
export function autoSaveUnsent(store: IgAccountStore, kept: StoredUnsent, write: (text: string) => Promise<void>): () => Promise<void> {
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
      // A message is sent even if it can't be stored. The next change stores it.
    });
  store.unsent.subscribe(() => void save());
  return save;
}

import type { Conversation } from '../conversation/conversation';
import type { MessageKind, MessageRow } from '../messages/records';

export type ForwardRefusal = 'secret' | 'deleted' | 'not_opened' | 'kind' | 'protected' | 'too_large' | 'unsupported';

/** Whether a message may cross to another source. With `warn` it leaves the encrypted chats. */
export type ForwardVerdict = { allowed: true; warn: boolean } | { allowed: false; reason: ForwardRefusal };

export const refused = (reason: ForwardRefusal): ForwardVerdict => ({ allowed: false, reason });

type Outgoing = Pick<MessageRow, 'kind' | 'deleted' | 'payload'>;

function outward({ kind, deleted, payload }: Outgoing, carried: readonly MessageKind[]): ForwardVerdict {
  if (kind === 'secret') return refused('secret');
  if (deleted) return refused('deleted');
  if (!carried.includes(kind)) return refused('kind');
  if (!payload) return refused('not_opened');
  // The kind is the site's word; the payload is what would really leave.
  return carried.includes(payload.t) ? { allowed: true, warn: true } : refused('kind');
}

export const toTelegram = (row: Outgoing): ForwardVerdict => outward(row, ['text', 'image', 'file']);
export const toInstagram = (row: Outgoing): ForwardVerdict => outward(row, ['text', 'image']);

/** What a team message hands to another source. */
export interface ForwardDraft {
  /** The same when the same message is shared again. */
  name: string;
  /** The message's text, or its file's caption. */
  text: string | null;
  /** `open` decrypts the file and yields the address of the copy, which a `CopyGuard` is to hold. */
  file: { open(): Promise<string>; name: string; mime: string; image: boolean } | null;
}

/** Null for what no other source carries. */
export function draftOf(conversation: Pick<Conversation, 'openAttachment'>, row: MessageRow): ForwardDraft | null {
  const { payload, id: name } = row;
  if (!payload || payload.t === 'poll') return null;
  if (payload.t === 'text') return { name, text: payload.text, file: null };
  const file = { open: () => conversation.openAttachment(row), name: payload.name, mime: payload.type, image: payload.t === 'image' };
  return { name, text: payload.caption || null, file };
}

const drafts = new Map<string, ForwardDraft>();
let made = 0;

/** Keeps a draft for the screen that will send it: a route carries only the id. */
export function putDraft(draft: ForwardDraft): string {
  const id = `d${++made}`;
  drafts.set(id, draft);
  return id;
}

/** Yields a draft once. */
export function takeDraft(id: string): ForwardDraft | null {
  const draft = drafts.get(id) ?? null;
  drafts.delete(id);
  return draft;
}

/** Owns the decrypted copy of a file while another source sends it, so that no way out leaves the copy behind. */
export class CopyGuard {
  readonly #drop: (uri: string) => void;
  #uri: string | null = null;
  #inFlight = false;
  #left = false;

  constructor(drop: (uri: string) => void) {
    this.#drop = drop;
  }

  /** False when the user has left meanwhile: the copy is gone, and nothing is to be sent. */
  hold(uri: string): boolean {
    if (this.#left) {
      this.#drop(uri);
      return false;
    }
    if (uri !== this.#uri) this.discard();
    this.#uri = uri;
    return true;
  }

  sending(): void {
    this.#inFlight = true;
  }

  /** From here on the copy is the caller's to remove. */
  handOver(): string | null {
    const uri = this.#uri;
    this.#uri = null;
    this.#inFlight = false;
    return uri;
  }

  failed(): void {
    this.#inFlight = false;
    this.discard();
  }

  /** A send under way keeps the copy until it has ended. */
  leave(): void {
    this.#left = true;
    if (!this.#inFlight) this.discard();
  }

  discard(): void {
    const uri = this.#uri;
    this.#uri = null;
    if (uri !== null) this.#drop(uri);
  }
}

import { ApiFailure } from '../../core/api-failure';
import type { TextPayload } from '../../crypto';
import { firstLink, validPreview } from '../messages/links';
import { editedPayload } from '../messages/payload';
import type { MessageRow } from '../messages/records';
import type { WrittenText } from './entry';

interface Version {
  /** The nonce of the message that was edited. */
  from: string | null;
  payload: TextPayload;
  at: number;
}

/**
 * The newest versions of the user's edited messages. A second edit builds on the first one, although the feed may still have the original
 * message.
 */
export class Edits {
  readonly #versions = new Map<string, Version>();

  next(content: WrittenText, row: MessageRow): TextPayload {
    const before = this.#versions.get(row.id);
    const known = before?.from === row.nonce ? before : null;
    const old = known?.payload ?? row.payload;
    if (old?.t !== 'text') throw new ApiFailure(422, 'invalid_request');
    const text = content.text.trim();
    const link = firstLink(text);
    const preview = [content.preview, validPreview(old.preview)].find((candidate) => candidate?.url === link) ?? null;
    const payload = editedPayload(old, known?.at ?? row.edited_at ?? row.created_at, text, preview);
    this.#versions.set(row.id, { from: row.nonce, payload, at: Math.floor(Date.now() / 1000) });
    return payload;
  }

  forget(messageId: string): void {
    this.#versions.delete(messageId);
  }

  clear(): void {
    this.#versions.clear();
  }
}

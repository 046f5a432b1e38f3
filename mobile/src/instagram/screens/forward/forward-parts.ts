import { Attempt, type ForwardItem, fromInstagram, instagramToOurs, type OutgoingFile } from '../../../chats';
import { MAX_FILE_BYTES } from '../../../core/limits';
import { measure } from '../../../desktop/files-pictures';
import { igHttp } from '../../../desktop/instagram';
import { t } from '../../../i18n';
import type { IgDirectMessage, IgSession } from '../../../ig-core';

/** Why something can't be forwarded, in a text for the user. */
export class ForwardRefused extends Error {}

const MIB = 1024 * 1024;

function authorOf({ account, store }: IgSession, threadId: string, { outgoing, from }: IgDirectMessage): string {
  if (outgoing || from === account.igId) return `@${account.username}`;
  const thread = store.thread(threadId);
  const peer = thread?.peers.find(({ id }) => id === from);
  return peer ? `@${peer.username}` : (thread?.title ?? '');
}

/** Brings a file into memory; it touches no disk. */
async function fetched({ url, name, mime, image }: Extract<ForwardItem, { url: string }>): Promise<OutgoingFile> {
  const { status, body } = await igHttp.request({ method: 'GET', url, responseType: 'arraybuffer' });
  if (status < 200 || status > 299 || typeof body === 'string') throw new ForwardRefused(t('ig_fwd_refused'));
  if (body.byteLength > MAX_FILE_BYTES) throw new ForwardRefused(t('ig_fwd_too_large', { max: Math.floor(MAX_FILE_BYTES / MIB) }));
  const uri = URL.createObjectURL(new Blob([body as ArrayBuffer], { type: mime }));
  const sides = image ? await measure(uri) : null;
  return { uri, name, type: mime, size: body.byteLength, image, ...sides };
}

interface Part {
  item: ForwardItem;
  attempt: Attempt;
  /** Kept until it has gone, so that another try is known for the same. */
  file: OutgoingFile | null;
  sent: boolean;
}

/** What one press of a chat sends there, piece by piece. Pressed again, it sends what is missing. */
export class ForwardParts {
  readonly #parts = new Map<string, Part[]>();
  readonly #session: IgSession;
  readonly #thread: string;
  readonly #messages: readonly string[];
  #left = false;

  constructor(session: IgSession, thread: string, messages: readonly string[]) {
    this.#session = session;
    this.#thread = thread;
    this.#messages = messages;
  }

  async send(chat: string): Promise<void> {
    let parts = this.#parts.get(chat);
    if (!parts) this.#parts.set(chat, (parts = this.#make()));
    for (const part of parts) {
      if (part.sent) continue;
      const { item, attempt } = part;
      if ('url' in item) part.file ??= await fetched(item);
      const sending = item.kind === 'text' ? attempt.sendText(chat, item.text) : attempt.sendFile(chat, part.file!, item.caption);
      // Nobody looks on any more: the outbox tells how it ends.
      if (this.#left) attempt.leave();
      await sending;
      part.sent = true;
    }
  }

  /** The screen has gone. */
  leave(): void {
    this.#left = true;
    for (const { attempt } of [...this.#parts.values()].flat()) attempt.leave();
  }

  #make(): Part[] {
    const held = new Map(
      this.#session.store
        .messages(this.#thread)
        .get()
        .map((message) => [message.id, message]),
    );
    const items = this.#messages.flatMap((id) => {
      const message = held.get(id);
      if (!message || !fromInstagram(message).allowed) throw new ForwardRefused(t('ig_fwd_refused'));
      return instagramToOurs(message, authorOf(this.#session, this.#thread, message), t('ig_fwd_header'));
    });
    // All at once: what is still to go must not end up with the next person who signs in.
    return items.map((item) => ({ item, attempt: new Attempt(), file: null, sent: false }));
  }
}

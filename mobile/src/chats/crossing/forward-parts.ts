import { Attempt } from '../outbox/attempt';
import { outbox } from '../outbox/current';
import type { OutgoingFile } from '../sending/attachments';
import type { ForwardFile, ForwardItem } from '../sending/forward-inward';

interface Part<Source> {
  item: ForwardItem<Source>;
  attempt: Attempt;
  /** Kept for a retry, so that the file isn't downloaded again. */
  file: OutgoingFile | null;
  sent: boolean;
}

/** Sends messages from another messenger to a team chat, one by one. A second press on the same chat sends only what is still missing. */
export class ForwardParts<Source> {
  readonly #parts = new Map<string, Part<Source>[]>();
  /** Read when the screen opens: later, `outbox()` may return the outbox of the next user. */
  readonly #outbox = outbox();
  readonly #items: () => Promise<ForwardItem<Source>[]>;
  readonly #fetch: (file: ForwardFile<Source>) => Promise<OutgoingFile>;
  #left = false;

  constructor(items: () => Promise<ForwardItem<Source>[]>, fetch: (file: ForwardFile<Source>) => Promise<OutgoingFile>) {
    this.#items = items;
    this.#fetch = fetch;
  }

  /** Returns false if a message failed after the user had left the screen. The outbox shows a notification of that. */
  async send(chat: string): Promise<boolean> {
    const parts = this.#parts.get(chat) ?? (await this.#make());
    this.#parts.set(chat, parts);
    for (const part of parts) {
      if (part.sent) continue;
      const { item, attempt } = part;
      if (item.kind === 'file') part.file ??= await this.#fetch(item);
      const sending =
        item.kind === 'text' ? attempt.sendText(chat, item.text) : attempt.sendFile(chat, part.file!, item.caption, JSON.stringify(item));
      // The screen is closed, so the outbox has to report a failure.
      if (this.#left) attempt.leave();
      const failure = await sending.then(
        () => null,
        (reason: unknown) => ({ reason }),
      );
      if (failure && this.#left) return false;
      if (failure) throw failure.reason;
      part.sent = true;
    }
    return true;
  }

  /** Called when the screen closes. */
  readonly leave = (): void => {
    this.#left = true;
    for (const { attempt } of [...this.#parts.values()].flat()) attempt.leave();
  };

  async #make(): Promise<Part<Source>[]> {
    return (await this.#items()).map((item) => ({ item, attempt: new Attempt(this.#outbox), file: null, sent: false }));
  }
}

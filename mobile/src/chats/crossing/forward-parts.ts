import { Attempt } from '../outbox/attempt';
import { outbox } from '../outbox/current';
import type { OutgoingFile } from '../sending/attachments';
import type { ForwardFile, ForwardItem } from '../sending/forward-inward';

interface Part<Source> {
  item: ForwardItem<Source>;
  attempt: Attempt;
  /** Kept until it has gone, so that another try is known for the same. */
  file: OutgoingFile | null;
  sent: boolean;
}

/** What one press of a chat sends there from another messenger, piece by piece. Pressed again, it sends what is missing. */
export class ForwardParts<Source> {
  readonly #parts = new Map<string, Part<Source>[]>();
  /** Taken at once: what is still to go must not end up with the next person who signs in. */
  readonly #outbox = outbox();
  readonly #items: () => Promise<ForwardItem<Source>[]>;
  readonly #fetch: (file: ForwardFile<Source>) => Promise<OutgoingFile>;
  #left = false;

  constructor(items: () => Promise<ForwardItem<Source>[]>, fetch: (file: ForwardFile<Source>) => Promise<OutgoingFile>) {
    this.#items = items;
    this.#fetch = fetch;
  }

  /** False when something failed after the user had left: the outbox has told of it. */
  async send(chat: string): Promise<boolean> {
    const parts = this.#parts.get(chat) ?? (await this.#make());
    this.#parts.set(chat, parts);
    for (const part of parts) {
      if (part.sent) continue;
      const { item, attempt } = part;
      if (item.kind === 'file') part.file ??= await this.#fetch(item);
      const sending =
        item.kind === 'text' ? attempt.sendText(chat, item.text) : attempt.sendFile(chat, part.file!, item.caption, JSON.stringify(item));
      // Nobody looks on any more.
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

  /** The screen has gone. */
  readonly leave = (): void => {
    this.#left = true;
    for (const { attempt } of [...this.#parts.values()].flat()) attempt.leave();
  };

  async #make(): Promise<Part<Source>[]> {
    return (await this.#items()).map((item) => ({ item, attempt: new Attempt(this.#outbox), file: null, sent: false }));
  }
}

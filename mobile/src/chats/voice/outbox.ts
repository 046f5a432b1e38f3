import { services } from '../../core/services';
import { createStore, type Store } from '../../core/store';
import type { AttachmentExtras, AttachmentOptions, OutgoingFile } from '../sending/attachments';
import type { Conversation } from '../conversation/conversation';
import { perPlace } from '../conversation/per-place';

/** A finished voice or round message. */
export interface Recorded {
  file: OutgoingFile;
  options: Pick<AttachmentOptions, 'round'> & { secs: number };
  extras: AttachmentExtras;
}

/** Sends the recordings of one chat, topic or thread. What was said can't be said again, so one that fails waits here. */
export class Outbox {
  readonly waiting: Store<readonly Recorded[]> = createStore<readonly Recorded[]>([]);
  /** On their way now. */
  readonly sending: Store<readonly Recorded[]> = createStore<readonly Recorded[]>([]);
  readonly #discard: (uri: string) => unknown;
  #closed = false;

  constructor(discard: (uri: string) => unknown) {
    this.#discard = discard;
  }

  /** Also for another try, during which the recording stays among the waiting ones. */
  async send(conversation: Pick<Conversation, 'sendAttachment'>, recorded: Recorded): Promise<void> {
    if (this.sending.get().includes(recorded)) return;
    this.sending.set((all) => [...all, recorded]);
    try {
      await conversation.sendAttachment(recorded.file, recorded.options, recorded.extras);
      this.#forget(recorded);
    } catch (failure) {
      if (this.#closed) this.drop(recorded);
      else this.waiting.set((all) => (all.includes(recorded) ? all : [...all, recorded]));
      throw failure;
    } finally {
      this.sending.set((all) => all.filter((other) => other !== recorded));
    }
  }

  drop(recorded: Recorded): void {
    this.#forget(recorded);
    this.#discard(recorded.file.uri);
  }

  /** Drops what waits, and whatever fails from now on. */
  close(): void {
    this.#closed = true;
    for (const recorded of this.waiting.get()) this.drop(recorded);
  }

  #forget(recorded: Recorded): void {
    this.waiting.set((all) => all.filter((other) => other !== recorded));
  }
}

export const outboxOf = perPlace(
  () => new Outbox((uri) => services().files.discard(uri)),
  (outbox) => outbox.close(),
);

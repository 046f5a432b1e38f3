import { sessionReady } from '../../core/services';
import type { OutgoingFile } from '../sending/attachments';
import { outbox } from './current';
import type { Sent } from './delivery';
import type { Content, ComposeDestination } from './entry';
import type { Outbox } from './outbox';

/** The team chat itself, outside its topics and threads. */
export const wholeChat = (id: string): ComposeDestination => ({ id, topic: null, place: () => ({}) });

/** A message whose failure is shown by the form that sends it. If the form sends it again, it still arrives only once. */
export class Attempt {
  readonly #outbox: Outbox;
  #key: string | null = null;

  constructor(of: Outbox = outbox()) {
    this.#outbox = of;
  }

  /** Rejects if the message can't be sent. */
  send(place: ComposeDestination, content: Content): Promise<Sent> {
    const { key, sent } = this.#outbox.send(place, content, { instead: this.#key, watched: true });
    this.#key = key;
    return sent;
  }

  /** Sends a text from another messenger. */
  sendText = (chat: string, text: string): Promise<Sent> => this.send(wholeChat(chat), { kind: 'text', text, context: null, also: false });

  /** Sends a file from another messenger. Its object URL is released once the file was sent or given up. */
  sendFile = (chat: string, file: OutgoingFile, caption: string, origin: string): Promise<Sent> =>
    this.send(wholeChat(chat), { kind: 'file', file, replyTo: null, options: { caption }, origin });

  /**
   * Called when the form closes. A pending message now reports its failure like any other. A failed message is dropped, as the user has
   * seen it fail, unless a lock closed the form.
   */
  leave(): void {
    if (this.#key === null) return;
    if (sessionReady() && this.#outbox.entry(this.#key)?.step === 'failed') this.#outbox.drop(this.#key);
    else this.#outbox.release(this.#key);
  }
}

import { sessionReady } from '../../core/services';
import type { OutgoingFile } from '../sending/attachments';
import { outbox } from './current';
import type { Sent } from './delivery';
import type { Content, ComposeDestination } from './entry';
import type { Outbox } from './outbox';

/** A team chat itself, outside its topics and threads. */
export const wholeChat = (id: string): ComposeDestination => ({ id, topic: null, place: () => ({}) });

/** One message that a form sends and whose failure it shows itself. Sent again, it arrives once all the same. */
export class Attempt {
  readonly #outbox: Outbox;
  #key: string | null = null;

  constructor(of: Outbox = outbox()) {
    this.#outbox = of;
  }

  /** Rejects with the failure. */
  send(place: ComposeDestination, content: Content): Promise<Sent> {
    const { key, sent } = this.#outbox.send(place, content, { instead: this.#key, watched: true });
    this.#key = key;
    return sent;
  }

  /** A text from another messenger. */
  sendText = (chat: string, text: string): Promise<Sent> => this.send(wholeChat(chat), { kind: 'text', text, context: null, also: false });

  /** A file from another messenger. Its address is let go of once it has gone, or is given up. */
  sendFile = (chat: string, file: OutgoingFile, caption: string, origin: string): Promise<Sent> =>
    this.send(wholeChat(chat), { kind: 'file', file, replyTo: null, options: { caption }, origin });

  /** The form has gone. What is still on its way is told of like everything else; what failed, the user saw fail, unless a lock took the form away. */
  leave(): void {
    if (this.#key === null) return;
    if (sessionReady() && this.#outbox.entry(this.#key)?.step === 'failed') this.#outbox.drop(this.#key);
    else this.#outbox.release(this.#key);
  }
}

import type { Store } from '../../../core/store';
import type { Navigation } from '../../../ui/stack';
import type { OutgoingFile } from '../../sending/attachments';
import type { Conversation } from '../../conversation/conversation';
import type { BubbleContext } from '../../messages/message-actions';
import { openMessageFile } from '../../files/open-message-file';
import { pickedFromDrop } from '../../sending/picked-files';
import { sendPicked } from '../../sending/send-files';
import type { Draft } from './draft';
import { fileQueueOf, type FileQueue } from './file-queue';

type OnFailure = (failure: unknown) => void;

interface Place {
  conversation: Conversation;
  draft: Draft;
  error: Store<string | null>;
  run: (task: () => Promise<unknown>, onFailure?: OnFailure) => void;
}

/** The files that enter and leave an open chat or thread. */
export class ChatFiles {
  /** The screen's progress line. */
  readonly status: Store<string | null>;
  readonly #place: Place;
  readonly #queue: FileQueue;
  /** The messages whose files are being fetched or offered for saving. */
  readonly #opening = new Set<string>();
  readonly #onSent: (() => void) | undefined;

  constructor(place: Place, onSent?: () => void) {
    this.#place = place;
    this.#onSent = onSent;
    this.#queue = fileQueueOf(place.conversation);
    this.#queue.showOn(place.error);
    this.status = this.#queue.status;
  }

  /** What the bubbles call when an attachment is pressed. */
  opener(navigation: Navigation): BubbleContext['openFile'] {
    const { conversation, run } = this.#place;
    return (message, items) => {
      // A file is opened by a double click everywhere else, and here that would bring two dialogs.
      if (this.#opening.has(message.id)) return;
      const once = (task: () => Promise<unknown>) => {
        this.#opening.add(message.id);
        run(() => task().finally(() => this.#opening.delete(message.id)));
      };
      openMessageFile({ conversation, navigation, run: once, setProgress: this.#show }, message, items);
    };
  }

  /** Sends files with what is written as their caption, in answer to what the composer answers. */
  send(files: readonly OutgoingFile[], onFailure?: OnFailure): void {
    this.#place.run(() => this.#send(files), onFailure);
  }

  drop(files: readonly File[], onFailure?: OnFailure): void {
    this.#place.run(async () => this.#send(await Promise.all(files.map((file) => pickedFromDrop(file)))), onFailure);
  }

  readonly #show = (text: string | null): void => this.status.set(text);

  #send(files: readonly OutgoingFile[]): Promise<void> {
    const { conversation, draft } = this.#place;
    const { text, context } = draft.state.get();
    const replyTo = context?.kind === 'reply' ? context.message : null;
    return this.#queue.add(conversation, async () => {
      // An edited text belongs to its own message, and one that has left the composer meanwhile went with an earlier batch.
      const caption = context?.kind !== 'edit' && draft.state.get().text === text ? text : '';
      const { captionSent, failure, sent } = await sendPicked({ conversation, files, caption, extras: { replyTo }, progress: this.#show });
      if (sent > 0) {
        draft.spend(captionSent ? caption : null, replyTo);
        this.#onSent?.();
      }
      if (failure !== null) throw failure;
    });
  }
}

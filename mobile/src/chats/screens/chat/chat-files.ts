import { createStore, type Store } from '../../../core/store';
import type { Navigation } from '../../../ui/desktop/stack';
import type { OutgoingFile } from '../../attachments';
import type { Conversation } from '../../conversation';
import type { BubbleContext } from '../../message-actions';
import { openMessageFile } from '../../open-message-file';
import { pickedFromDrop } from '../../picked-files';
import { sendPicked } from '../../send-files';
import type { Draft } from './draft';

type OnFailure = (failure: unknown) => void;

interface Place {
  conversation: Conversation;
  draft: Draft;
  run: (task: () => Promise<unknown>, onFailure?: OnFailure) => void;
}

/** The files that enter and leave an open chat or thread. */
export class ChatFiles {
  /** The screen's progress line. */
  readonly status: Store<string | null> = createStore<string | null>(null);
  readonly #place: Place;
  readonly #onSent: (() => void) | undefined;

  constructor(place: Place, onSent?: () => void) {
    this.#place = place;
    this.#onSent = onSent;
  }

  /** What the bubbles call when an attachment is pressed. */
  opener(navigation: Navigation): BubbleContext['openFile'] {
    const { conversation, run } = this.#place;
    return (message, items) => openMessageFile({ conversation, navigation, run, setProgress: this.#show }, message, items);
  }

  /** Sends files with what is written as their caption, in answer to what the composer answers. */
  send(files: readonly OutgoingFile[], onFailure?: OnFailure): void {
    this.#place.run(() => this.#send(files), onFailure);
  }

  drop(files: readonly File[], onFailure?: OnFailure): void {
    this.#place.run(async () => this.#send(await Promise.all(files.map((file) => pickedFromDrop(file)))), onFailure);
  }

  readonly #show = (text: string | null): void => this.status.set(text);

  async #send(files: readonly OutgoingFile[]): Promise<void> {
    const { conversation, draft } = this.#place;
    const { text, context } = draft.state.get();
    // An edited text belongs to its own message.
    const caption = context?.kind === 'edit' ? '' : text;
    const replyTo = context?.kind === 'reply' ? context.message : null;
    const { captionSent, failure, sent } = await sendPicked({ conversation, files, caption, extras: { replyTo }, progress: this.#show });
    if (sent > 0) {
      draft.spend(captionSent ? caption : null, replyTo);
      this.#onSent?.();
    }
    if (failure !== null) throw failure;
  }
}

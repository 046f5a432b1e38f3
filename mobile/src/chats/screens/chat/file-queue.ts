import { createStore, type Store } from '../../../core/store';
import { t } from '../../../i18n';
import type { Conversation } from '../../conversation/conversation';
import { openConversations } from '../../conversation/open-conversations';
import { perPlace, placeKey } from '../../conversation/per-place';

/** The files on their way into one chat, topic or thread. They go on when the user looks elsewhere. */
export class FileQueue {
  /** The progress line. */
  readonly status: Store<string | null> = createStore<string | null>(null);
  #last: Promise<unknown> = Promise.resolve();
  #errorLine: Store<string | null> | null = null;
  #failedUnseen = false;

  /** Takes the error line of the screen that now shows the place. */
  showOn(errorLine: Store<string | null>): void {
    this.#errorLine = errorLine;
    if (this.#failedUnseen) errorLine.set(t('media_not_sent'));
    this.#failedUnseen = false;
  }

  /** One batch after another, so that albums stay together. A failure whose screen has gone is told on the next one. */
  add(conversation: Conversation, send: () => Promise<void>): Promise<void> {
    const sending = this.#last.then(send);
    this.#last = sending.catch(() => {
      const open = openConversations.get();
      if (open.includes(conversation)) return;
      if (open.some((other) => placeKey(other) === placeKey(conversation))) this.#errorLine?.set(t('media_not_sent'));
      else this.#failedUnseen = true;
    });
    return sending;
  }
}

export const fileQueueOf = perPlace(() => new FileQueue());

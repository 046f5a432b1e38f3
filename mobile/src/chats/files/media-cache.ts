import { createStore, type Store } from '../../core/store';
import type { MessageRow } from '../messages/records';

/** Decrypted files that are played in the feed. Each message's file is loaded only once, and `clear` deletes all of them. */
export class MediaCache {
  /** The ids of the messages that are on screen. */
  readonly visible: Store<ReadonlySet<string>> = createStore<ReadonlySet<string>>(new Set());
  readonly #load: (row: MessageRow) => Promise<string>;
  readonly #discard: (uri: string) => void;
  readonly #opened = new Map<string, Promise<string>>();
  #generation = 0;

  constructor(load: (row: MessageRow) => Promise<string>, discard: (uri: string) => void) {
    this.#load = load;
    this.#discard = discard;
  }

  /** Returns the URL of the message's decrypted file. The next call retries a failed load. */
  get(row: MessageRow): Promise<string> {
    const known = this.#opened.get(row.id);
    if (known) return known;
    const opening = this.#open(row);
    this.#opened.set(row.id, opening);
    opening.catch(() => {
      if (this.#opened.get(row.id) === opening) this.#opened.delete(row.id);
    });
    return opening;
  }

  setVisible(ids: readonly string[]): void {
    this.visible.set((old) => (old.size === new Set(ids).size && ids.every((id) => old.has(id)) ? old : new Set(ids)));
  }

  clear(): void {
    this.#generation++;
    for (const opened of this.#opened.values()) {
      opened.then(this.#discard, () => {});
    }
    this.#opened.clear();
    this.setVisible([]);
  }

  async #open(row: MessageRow): Promise<string> {
    const generation = this.#generation;
    const uri = await this.#load(row);
    if (generation === this.#generation) return uri;
    this.#discard(uri);
    throw new Error('The conversation was closed.');
  }
}

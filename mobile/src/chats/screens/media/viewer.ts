import { createStore, type Store } from '../../../core/store';
import { errorText } from '../../../i18n';
import type { MediaItem } from '../../files/media-items';

export interface ViewerState {
  index: number;
  /** Message id to the address of its decrypted file. */
  uris: ReadonlyMap<string, string>;
  error: string | null;
}

export interface ViewerFiles {
  /** Downloads and decrypts; yields the address of the copy. */
  open(item: MediaItem): Promise<string>;
  discard(uri: string): unknown;
}

/** Shows pictures and videos one at a time. Each is decrypted when it is shown, and all decrypted files are discarded at the end. */
export class Viewer {
  readonly state: Store<ViewerState>;
  readonly #files: ViewerFiles;
  /** Every file decrypted since `open`; null once closed. */
  #made: string[] | null = null;

  constructor(
    readonly items: readonly MediaItem[],
    index: number,
    files: ViewerFiles,
  ) {
    this.#files = files;
    this.state = createStore<ViewerState>({ index, uris: new Map(), error: null });
  }

  /** Decrypts the first item. Returns a function that closes the viewer. */
  open(): () => void {
    const made: string[] = (this.#made = []);
    void this.#decrypt();
    return () => {
      this.#made = null;
      for (const uri of made) this.#files.discard(uri);
    };
  }

  /** Shows the item at this index, if there is one. */
  show(index: number): void {
    if (index === this.state.get().index || !this.items[index]) return;
    this.state.set((old) => ({ ...old, index, error: null }));
    void this.#decrypt();
  }

  fail(failure: unknown): void {
    this.state.set((old) => ({ ...old, error: errorText(failure) }));
  }

  async #decrypt(): Promise<void> {
    const made = this.#made;
    const { index } = this.state.get();
    const item = this.items[index];
    if (!made || !item) return;
    const isAwaited = () => this.state.get().index === index && !this.state.get().uris.has(item.messageId);
    if (!isAwaited()) return;
    try {
      const uri = await this.#files.open(item);
      if (this.#made !== made) return void this.#files.discard(uri);
      made.push(uri);
      if (isAwaited()) this.state.set((old) => ({ ...old, uris: new Map(old.uris).set(item.messageId, uri), error: null }));
    } catch (failure) {
      if (isAwaited()) this.fail(failure);
    }
  }
}

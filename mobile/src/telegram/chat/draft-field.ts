import { createStore, type Store } from '../../core/store';
import { NOTHING_WRITTEN, type td, type Written } from '../../tg-core';

export interface Answering {
  kind: 'reply';
  message: td.message;
  /** The answer repeats the message's words. */
  quoted: boolean;
  /** It comes back by itself, after an edit or with words that were not sent. */
  isBack?: boolean;
}

export interface Editing {
  kind: 'edit';
  message: td.message;
  original: Written;
  /** The message has changed elsewhere since the user began to write: `message` is as it is now. */
  isReworded: boolean;
  /** The change is on its way to the server. */
  saving: boolean;
}

/** What was written, and what it answers. */
export interface Kept extends Written {
  context: Answering | Editing | null;
}
export const NOTHING: Kept = { ...NOTHING_WRITTEN, context: null };

export interface TgDraftState extends Kept {
  selection: { start: number; end: number };
  /** What went wrong with the last thing sent. */
  failure: string | null;
}

export const filled = ({ text, entities, context }: Kept): TgDraftState => ({
  text,
  entities,
  selection: { start: text.length, end: text.length },
  context,
  failure: null,
});

/** What stands in the field where one writes. A sent message is edited there too, and what was being written waits meanwhile. */
export class DraftField {
  readonly state: Store<TgDraftState> = createStore(filled(NOTHING));
  /** What was being written when an edit began. */
  #aside: Kept = NOTHING;

  get editing(): Editing | null {
    const { context } = this.state.get();
    return context?.kind === 'edit' ? context : null;
  }

  /** What is being written as a new message, be it in the field or waiting. */
  get written(): Kept {
    return this.editing ? this.#aside : this.state.get();
  }

  set written(written: Kept) {
    if (this.editing) this.#aside = written;
    else this.state.set(filled(written));
  }

  edit(message: td.message, original: Written): void {
    const { text, entities, context } = this.state.get();
    if (context?.kind !== 'edit') this.#aside = { text, entities, context: context && { ...context, isBack: true } };
    this.state.set(filled({ ...original, context: { kind: 'edit', message, original, isReworded: false, saving: false } }));
  }

  clearEdit(): void {
    if (!this.editing) return;
    this.state.set(filled(this.#aside));
    this.#aside = NOTHING;
  }
}

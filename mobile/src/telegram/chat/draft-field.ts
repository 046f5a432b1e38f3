import { createStore, type Store } from '../../core/store';
import { EMPTY_TEXT, type td, type EditableText } from '../../tg-core';

export interface Answering {
  kind: 'reply';
  message: td.message;
  /** Whether the reply quotes the message's text. */
  quoted: boolean;
  /** Set if the app has restored the reply, after an edit or with a text that was not sent. The focus then stays where it is. */
  isBack?: boolean;
}

export interface Editing {
  kind: 'edit';
  message: td.message;
  original: EditableText;
  /** Whether the message was changed elsewhere after the edit began. `message` is its newest version. */
  isReworded: boolean;
  /** Whether the edited text is being sent. */
  saving: boolean;
}

/** A text with its formatting, and the message that it replies to or edits. */
export interface Kept extends EditableText {
  context: Answering | Editing | null;
}
export const NOTHING: Kept = { ...EMPTY_TEXT, context: null };

export interface TgDraftState extends Kept {
  selection: { start: number; end: number };
  /** Why the last text, file or recording was not sent. */
  failure: string | null;
}

export const filled = ({ text, entities, context }: Kept): TgDraftState => ({
  text,
  entities,
  selection: { start: text.length, end: text.length },
  context,
  failure: null,
});

/** The text field of a chat. Sent messages are edited in it, too: the unsent text is set aside meanwhile. */
export class DraftField {
  readonly state: Store<TgDraftState> = createStore(filled(NOTHING));
  /** The unsent text that was in the field when an edit began. */
  #aside: Kept = NOTHING;

  get editing(): Editing | null {
    const { context } = this.state.get();
    return context?.kind === 'edit' ? context : null;
  }

  /** The unsent text, either in the field or set aside during an edit. */
  get written(): Kept {
    return this.editing ? this.#aside : this.state.get();
  }

  set written(written: Kept) {
    if (this.editing) this.#aside = written;
    else this.state.set(filled(written));
  }

  edit(message: td.message, original: EditableText): void {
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

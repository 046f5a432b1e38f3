import { createStore, type Store } from '../../core/store';
import { EMPTY_TEXT, type td, type EditableText } from '../../tg-core';

export interface ReplyContext {
  kind: 'reply';
  message: td.message;
  /** Whether the reply quotes the message's text. */
  quoted: boolean;
  /** Set if the app has restored the reply, after an edit or with a text that was not sent. The focus then stays where it is. */
  isRestored?: boolean;
}

export interface EditContext {
  kind: 'edit';
  message: td.message;
  original: EditableText;
  /** Whether the message was changed elsewhere after the edit began. `message` is its newest version. */
  isChangedElsewhere: boolean;
  /** Whether the edited text is being sent. */
  saving: boolean;
}

/** A text with its formatting, and the message that it replies to or edits. */
export interface DraftContent extends EditableText {
  context: ReplyContext | EditContext | null;
}
export const EMPTY_DRAFT: DraftContent = { ...EMPTY_TEXT, context: null };

export interface TgDraftState extends DraftContent {
  selection: { start: number; end: number };
  /** Why the last text, file or recording was not sent. */
  failure: string | null;
}

export const stateOfDraft = ({ text, entities, context }: DraftContent): TgDraftState => ({
  text,
  entities,
  selection: { start: text.length, end: text.length },
  context,
  failure: null,
});

/** The text field of a chat. Sent messages are edited in it, too: the unsent text is set aside meanwhile. */
export class DraftField {
  readonly state: Store<TgDraftState> = createStore(stateOfDraft(EMPTY_DRAFT));
  /** The unsent text that was in the field when an edit began. */
  #aside: DraftContent = EMPTY_DRAFT;

  get editing(): EditContext | null {
    const { context } = this.state.get();
    return context?.kind === 'edit' ? context : null;
  }

  /** The unsent text, either in the field or set aside during an edit. */
  get written(): DraftContent {
    return this.editing ? this.#aside : this.state.get();
  }

  set written(written: DraftContent) {
    if (this.editing) this.#aside = written;
    else this.state.set(stateOfDraft(written));
  }

  edit(message: td.message, original: EditableText): void {
    const { text, entities, context } = this.state.get();
    if (context?.kind !== 'edit') this.#aside = { text, entities, context: context && { ...context, isRestored: true } };
    this.state.set(stateOfDraft({ ...original, context: { kind: 'edit', message, original, isChangedElsewhere: false, saving: false } }));
  }

  clearEdit(): void {
    if (!this.editing) return;
    this.state.set(stateOfDraft(this.#aside));
    this.#aside = EMPTY_DRAFT;
  }
}

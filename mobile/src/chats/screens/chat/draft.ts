import { createStore, type Store } from '../../../core/store';
import { composeBus, forFeed, waitingTexts } from '../../sending/compose-bus';
import type { Conversation } from '../../conversation/conversation';
import type { MessageRow } from '../../messages/records';

/** What is written about: an answer to a message, or an own message's new text. */
export type ComposeContext = { kind: 'reply'; message: MessageRow; quote: string | null } | { kind: 'edit'; message: MessageRow };

export interface DraftState {
  text: string;
  selection: { start: number; end: number };
  context: ComposeContext | null;
}

const written = (text: string, context: ComposeContext | null = null): DraftState => ({
  text,
  selection: { start: text.length, end: text.length },
  context,
});

/** What is being written into one conversation. It lives outside the views, so that a key press draws the composer alone. */
export class Draft {
  readonly state: Store<DraftState>;
  readonly #conversation: Conversation;
  #sending: Promise<unknown> = Promise.resolve();
  #closed = false;

  constructor(conversation: Conversation) {
    this.#conversation = conversation;
    this.state = createStore(written(''));
  }

  /** Takes texts and answers that other screens hand to this composer; the result ends it. */
  open(): () => void {
    this.#closed = false;
    const stops = [
      composeBus.onReply(
        forFeed(this.#conversation, ({ messageId, quote }) => {
          const message = this.#conversation.feed.get().messages.find(({ id }) => id === messageId);
          if (message) this.reply(message, quote);
        }),
      ),
      composeBus.onDraft(forFeed(this.#conversation, ({ text }) => this.#takeBack(text, null))),
      waitingTexts.onPut(() => this.refill()),
      () => (this.#closed = true),
    ];
    this.refill();
    return () => {
      for (const stop of stops) stop();
    };
  }

  change(text: string, selection: DraftState['selection']): void {
    this.state.set((old) => ({ ...old, text, selection }));
  }

  select({ start, end }: DraftState['selection']): void {
    this.state.set((old) => (old.selection.start === start && old.selection.end === end ? old : { ...old, selection: { start, end } }));
  }

  reply(message: MessageRow, quote: string | null = null): void {
    // An edited text belongs to its message and isn't the answer to another one.
    if (this.state.get().context?.kind === 'edit') this.clearContext();
    this.state.set((old) => ({ ...old, context: { kind: 'reply', message, quote } }));
  }

  edit(message: MessageRow): void {
    const { text, context } = this.state.get();
    // What was being written returns after the edit.
    if (context?.kind !== 'edit' && text.trim() !== '') waitingTexts.put(this.#conversation, text);
    this.state.set(written(message.payload?.t === 'text' ? message.payload.text : '', { kind: 'edit', message }));
  }

  /** Ends the answer; ends an edit together with its text. */
  clearContext(): void {
    this.state.set((old) => (old.context?.kind === 'edit' ? written('') : { ...old, context: null }));
    this.refill();
  }

  /**
   * Hands what is written to `send` and empties the composer at once. After a failure everything comes back, or waits for room.
   * One text after another, so that they arrive in the order in which they were written.
   */
  async send(send: (text: string, context: ComposeContext | null) => Promise<unknown>): Promise<void> {
    const { text, context } = this.state.get();
    this.state.set(written(''));
    const sending = this.#sending.then(() => send(text, context));
    this.#sending = sending.catch(() => {});
    try {
      await sending;
      this.refill();
    } catch (failure) {
      if (!this.#takeBack(text, context)) waitingTexts.put(this.#conversation, text);
      throw failure;
    }
  }

  /** Takes out what has gone along with files, unless something else has its place by now. */
  spend(caption: string | null, repliedTo: MessageRow | null): void {
    const { text, context } = this.state.get();
    if (context?.kind === 'edit') return;
    const left = context?.message.id === repliedTo?.id ? null : context;
    this.state.set((old) => (text === caption ? written('', left) : { ...old, context: left }));
    this.refill();
  }

  /** An empty composer takes the oldest text that waits for it. */
  refill(): void {
    const { text, context } = this.state.get();
    if (this.#closed || text !== '' || context) return;
    const waiting = waitingTexts.take(this.#conversation);
    if (waiting !== null) this.state.set(written(waiting));
  }

  /** Whether what comes back got its place. A text being written keeps its own. */
  #takeBack(text: string, context: ComposeContext | null): boolean {
    const now = this.state.get();
    const free = !this.#closed && now.text === '' && (now.context === null || (now.context.kind === 'reply' && context?.kind !== 'edit'));
    if (free) this.state.set(written(text, now.context ?? context));
    return free;
  }
}

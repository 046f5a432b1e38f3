import type { Services } from '../../../core/services';
import { createStore, type Store } from '../../../core/store';
import { windowShown } from '../../../desktop/window-shown';
import { errorText } from '../../../i18n';
import { Conversation } from '../../conversation/conversation';
import { keepCurrent, openOrSayWhy } from '../../conversation/keep-current';
import { registerConversation } from '../../conversation/open-conversations';
import { topicStoreOf } from '../../stores';
import { GENERAL, refreshesTopics } from '../../topics/topic-rules';
import { ChatFiles } from './chat-files';
import { Draft } from './draft';
import { Typing } from './typing';

/** This many older pages are searched for a message to go to. */
const JUMP_PAGES = 8;
const MARKED_MS = 1400;

/** One chat, or one topic of it, as its screen holds it. */
export class OpenChat {
  readonly conversation: Conversation;
  readonly draft: Draft;
  readonly typing: Typing;
  readonly files: ChatFiles;
  /** The screen's error line. */
  readonly error: Store<string | null> = createStore<string | null>(null);
  /** The message that the user went to, marked for a moment. A new object each time. */
  readonly target: Store<{ messageId: string } | null> = createStore<{ messageId: string } | null>(null);
  /** Rises with each message sent from here: whoever sends one wants to see it. */
  readonly sent: Store<number> = createStore(0);
  readonly #services: Services;
  #topmost: string | null = null;
  #open = false;

  constructor(services: Services, id: string, topic: string | null, me: number) {
    const { api, chats, files, realtime } = services;
    this.#services = services;
    this.conversation = new Conversation(api, chats, id, me, files, topic);
    this.draft = new Draft(this.conversation);
    this.files = new ChatFiles(this, () => this.sent.set((count) => count + 1));
    this.typing = new Typing(realtime, chats, id);
  }

  /** Loads the chat and keeps it current; the result ends that. */
  open(): () => void {
    const { conversation } = this;
    const { chats, realtime } = this.#services;
    this.#open = true;
    const stops = [
      registerConversation(conversation),
      openOrSayWhy(conversation, this.error),
      keepCurrent(conversation, { realtime, shown: windowShown, topmost: () => this.#topmost }),
      this.draft.open(),
      this.typing.follow(),
      this.#followTopics(),
    ];
    return () => {
      this.#open = false;
      for (const stop of stops.toReversed()) stop();
      conversation.close();
      void chats.refreshList(true);
    };
  }

  /** Runs what the user asked for; a failure shows on the error line. */
  readonly run = (task: () => Promise<unknown>, onFailure?: (failure: unknown) => void): void => {
    this.error.set(null);
    this.#services.session.touch();
    task().catch((failure: unknown) => {
      this.error.set(errorText(failure));
      if (this.#open) onFailure?.(failure);
    });
  };

  /** Takes the topmost message on screen. */
  setTopmost(messageId: string | null): void {
    this.#topmost = messageId;
  }

  /** Shows a message, also one some pages older than the loaded ones. */
  async goTo(messageId: string): Promise<void> {
    const { conversation } = this;
    const isThere = () => conversation.feed.get().messages.some(({ id }) => id === messageId);
    try {
      // The pinned bar is there before the first page is.
      if (conversation.feed.get().messages.length === 0) await conversation.loadLatest();
      for (let pages = 0; pages < JUMP_PAGES && !isThere() && conversation.feed.get().more; pages++) {
        await conversation.loadOlder();
        if (!this.#open) return;
      }
    } catch {
      return;
    }
    if (!isThere()) return;
    const target = { messageId };
    this.target.set(target);
    setTimeout(() => this.target.set((now) => (now === target ? null : now)), MARKED_MS);
  }

  #followTopics(): () => void {
    const { id, topic } = this.conversation;
    const topics = topicStoreOf(id);
    const own = topic !== null && topic !== GENERAL;
    if (own) topics.ensureLoaded().catch(() => {});
    return this.#services.chats.onEvent((event) => {
      const affected = event.conversation_id === id && refreshesTopics(event) && (own || topics.state.get().loaded);
      if (affected) topics.load().catch(() => {});
    });
  }
}

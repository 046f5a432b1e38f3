import type { Services } from '../../../app/services';
import { createStore, type Store } from '../../../core/store';
import { windowShown } from '../../../desktop/window-shown';
import { errorText } from '../../../i18n';
import { Conversation } from '../../conversation';
import { keepCurrent } from '../../keep-current';
import { registerConversation } from '../../open-conversations';
import { topicStoreOf } from '../../stores';
import { GENERAL, refreshesTopics } from '../../topic-rules';
import { Draft } from './draft';
import { Typing } from './typing';

/** This many older pages are searched for a message to go to. */
const JUMP_PAGES = 8;

/** One chat, or one topic of it, as its screen holds it. */
export class OpenChat {
  readonly conversation: Conversation;
  readonly draft: Draft;
  readonly typing: Typing;
  /** The screen's error line. */
  readonly error: Store<string | null> = createStore<string | null>(null);
  /** The topmost message on screen. */
  topmost: string | null = null;
  readonly #services: Services;
  #open = false;

  constructor(services: Services, id: string, topic: string | null, me: number) {
    const { api, chats, files, realtime } = services;
    this.#services = services;
    this.conversation = new Conversation(api, chats, id, me, files, topic);
    this.draft = new Draft(this.conversation);
    this.typing = new Typing(realtime, chats, id);
  }

  /** Loads the chat and keeps it current; the result ends that. */
  open(): () => void {
    const { conversation } = this;
    const { chats, realtime } = this.#services;
    this.#open = true;
    let failed = false;
    conversation.open().catch((failure: unknown) => {
      failed = true;
      this.error.set(errorText(failure));
    });
    const stops = [
      registerConversation(conversation),
      // A chat that couldn't be opened opens by itself once the site answers again.
      conversation.info.subscribe(() => {
        if (failed) this.error.set(null);
        failed = false;
      }),
      keepCurrent(conversation, { realtime, shown: windowShown, topmost: () => this.topmost }),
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

  /** Loads older pages until the message is there; false when it isn't among them. */
  async reach(messageId: string): Promise<boolean> {
    const { feed } = this.conversation;
    const isThere = () => feed.get().messages.some(({ id }) => id === messageId);
    for (let pages = 0; pages < JUMP_PAGES && !isThere() && feed.get().more; pages++) {
      await this.conversation.loadOlder().catch(() => (pages = JUMP_PAGES));
      if (!this.#open) return false;
    }
    return isThere();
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


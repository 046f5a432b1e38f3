import type { Services } from '../../../core/services';
import { createStore, type Store } from '../../../core/store';
import { windowShown } from '../../../desktop/window-shown';
import { errorText } from '../../../i18n';
import { keepCurrent, openOrSayWhy } from '../../conversation/keep-current';
import { registerConversation } from '../../conversation/open-conversations';
import { topicStoreOf } from '../../stores';
import { ThreadConversation } from '../../conversation/thread-conversation';
import { refreshesTopics } from '../../topics/topic-rules';
import { ChatFiles } from '../chat/chat-files';
import { Draft } from '../chat/draft';

/** One thread, as its screen holds it. */
export class OpenThread {
  readonly conversation: ThreadConversation;
  readonly draft: Draft;
  readonly files: ChatFiles;
  /** The next answer also goes to the chat. */
  readonly also: Store<boolean> = createStore(false);
  /** The screen's error line. */
  readonly error: Store<string | null> = createStore<string | null>(null);
  /** Rises with each answer sent from here: whoever sends one wants to see it. */
  readonly sent: Store<number> = createStore(0);
  readonly showSent = (): void => this.sent.set((count) => count + 1);
  readonly #services: Services;
  #topmost: string | null = null;

  constructor(services: Services, id: string, rootId: string, me: number) {
    const { api, chats, files } = services;
    this.#services = services;
    this.conversation = new ThreadConversation(api, chats, id, me, files, rootId);
    this.draft = new Draft(this.conversation);
    this.files = new ChatFiles(this, this.showSent);
  }

  /** Loads the thread and keeps it current; the result ends that. */
  open(): () => void {
    const { conversation } = this;
    const { chats, realtime } = this.#services;
    const topics = topicStoreOf(conversation.id);
    const inBackground = (load: Promise<void>) => void load.catch(() => {});
    inBackground(topics.ensureLoaded());
    const stops = [
      registerConversation(conversation),
      openOrSayWhy(conversation, this.error),
      keepCurrent(conversation, { realtime, shown: windowShown, topmost: () => this.#topmost }),
      this.draft.open(),
      chats.onEvent((event) => {
        if (event.conversation_id === conversation.id && refreshesTopics(event)) inBackground(topics.load());
      }),
    ];
    return () => {
      for (const stop of stops.toReversed()) stop();
      conversation.close();
    };
  }

  /** Takes the topmost message on screen. */
  setTopmost(messageId: string | null): void {
    this.#topmost = messageId;
  }

  /** Runs what the user asked for; a failure shows on the error line. */
  readonly run = (task: () => Promise<unknown>): void => {
    this.error.set(null);
    this.#services.session.touch();
    task().catch((failure: unknown) => this.error.set(errorText(failure)));
  };

  /** Sends what is written; after a failure all of it comes back. */
  send(): void {
    const also = this.also.get();
    this.also.set(false);
    this.run(() =>
      this.draft
        .send((text, context) => {
          const answer = context?.kind === 'reply' ? { replyTo: context.message, quote: context.quote ?? undefined } : {};
          return this.conversation.sendText(text, { ...answer, thread: { root: this.conversation.rootPlace(), also } });
        })
        .then(this.showSent, (failure: unknown) => {
          if (also) this.also.set(true);
          throw failure;
        }),
    );
  }
}

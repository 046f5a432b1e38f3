import type { Services } from '../../../core/services';
import { createStore, type Store } from '../../../core/store';
import { Conversation } from '../../conversation/conversation';
import type { Entry } from '../../outbox/entry';
import { topicStoreOf } from '../../stores';
import { GENERAL, refreshesTopics, topicGone } from '../../topics/topic-rules';
import { OpenPlace } from './open-place';
import { Typing } from './typing';

/** This many older pages are searched for a message to go to. */
const JUMP_PAGES = 8;
const MARKED_MS = 1400;

/** One chat, or one topic of it, as its screen holds it. */
export class OpenChat extends OpenPlace {
  readonly typing: Typing;
  /** The message that the user went to, marked for a moment. A new object each time. */
  readonly target: Store<{ messageId: string } | null> = createStore<{ messageId: string } | null>(null);
  /** The site no longer has the topic. */
  readonly gone: Store<boolean> = createStore(false);
  #open = false;

  constructor(services: Services, id: string, topic: string | null, me: number) {
    const { api, chats, files, realtime } = services;
    super(services, new Conversation(api.forThisLogin(), chats, id, me, files, topic));
    this.typing = new Typing(realtime, chats, id);
  }

  override open(): () => void {
    this.#open = true;
    const stops = [super.open(), this.typing.follow(), this.#followTopics()];
    return () => {
      this.#open = false;
      for (const stop of stops.toReversed()) stop();
      void this.services.chats.refreshList(true);
    };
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

  protected override failed(entry: Entry, here: boolean): void {
    super.failed(entry, here);
    const { id, topic } = this.conversation;
    if (!here || !topicGone(entry.failure, topic)) return;
    if (entry.content?.kind === 'text') {
      // Nobody can open the topic again, so its words wait outside of it.
      this.outbox.drop(entry.key);
      this.outbox.keep({ id, topic: GENERAL, place: () => ({}) }, entry.content.text);
    }
    this.gone.set(true);
  }

  #followTopics(): () => void {
    const { id, topic } = this.conversation;
    const topics = topicStoreOf(id);
    const own = topic !== null && topic !== GENERAL;
    if (own) topics.ensureLoaded().catch(() => {});
    return this.services.chats.onEvent((event) => {
      const affected = event.conversation_id === id && refreshesTopics(event) && (own || topics.state.get().loaded);
      if (affected) topics.load().catch(() => {});
    });
  }
}

import { ApiFailure } from '../../core/api-failure';
import type { ChatEvent } from '../../core/realtime';
import { createStore, type Store } from '../../core/store';
import type { ChatService } from '../list/chat-service';
import { Conversation, type FileService } from './conversation';
import type { Place } from '../messages/payload';
import type { MessagePage, MessageRow } from '../messages/records';
import type { FilesApi } from '../site-api';
import { threadPlace, type ThreadRoot } from '../topics/topic-rules';

/** The replies to one message of a conversation. */
export class ThreadConversation extends Conversation {
  /** The first message of the thread. */
  readonly root: Store<MessageRow | null> = createStore<MessageRow | null>(null);
  /** Whether the thread was deleted. */
  readonly gone: Store<boolean> = createStore(false);
  /** The topic of the chat that the thread was opened from. */
  #topic: string | null = null;

  constructor(
    api: FilesApi,
    chats: ChatService,
    id: string,
    me: number,
    files: FileService | null,
    readonly rootId: string,
  ) {
    super(api, chats, id, me, files);
  }

  /** Copies what the open chat already knows, so that the user can reply before the thread is loaded. */
  startFrom(chat: Conversation): void {
    this.info.set(chat.info.get());
    this.root.set(chat.feed.get().messages.find(({ id }) => id === this.rootId) ?? null);
    this.#topic = chat.place().topic_id ?? null;
  }

  override keep(): boolean {
    return true;
  }

  override messagesPath(parameters: readonly string[] = []): string {
    return this.pathOf([`thread=${encodeURIComponent(this.rootId)}`, ...parameters]);
  }

  rootPlace(): ThreadRoot {
    const known = this.root.get() ?? this.feed.get().messages[0];
    return { id: this.rootId, topic_id: known ? known.topic_id : this.#topic };
  }

  override place(): Place {
    return threadPlace(this.rootPlace());
  }

  override open(): Promise<void> {
    return this.#watch(super.open());
  }

  override loadLatest(poll?: boolean): Promise<void> {
    return this.#watch(super.loadLatest(poll));
  }

  override loadOlder(): Promise<void> {
    return this.#watch(super.loadOlder());
  }

  override loadNewer(poll?: boolean): Promise<void> {
    return this.#watch(super.loadNewer(poll));
  }

  /** The site keeps no read marks for threads. */
  override async markRead(): Promise<void> {}

  override async handle(event: ChatEvent): Promise<void> {
    switch (event.what) {
      case 'poll':
      case 'edit':
      case 'delete':
      case 'reaction':
        if (event.message_id === this.rootId) return this.loadLatest(true);
        return this.noteChange(event.message_id) ? this.refreshFrom(event.message_id) : undefined;
      case 'topic':
        return this.loadLatest(true);
      default:
        return super.handle(event);
    }
  }

  protected override async onPage({ root }: MessagePage): Promise<void> {
    if (!root) return;
    const [opened] = await this.openRows([root]);
    if (opened) this.root.set(opened);
  }

  async #watch(load: Promise<void>): Promise<void> {
    try {
      await load;
    } catch (failure) {
      if (failure instanceof ApiFailure && failure.status === 404) this.gone.set(true);
      throw failure;
    }
  }
}

import type { Services } from '../../../core/services';
import { conversationAt } from '../../conversation/open-conversations';
import { ThreadConversation } from '../../conversation/thread-conversation';
import { topicStoreOf } from '../../stores';
import { refreshesTopics } from '../../topics/topic-rules';
import { OpenPlace } from '../chat/open-place';

/** The state of a thread's screen. */
export class OpenThread extends OpenPlace<ThreadConversation> {
  constructor(services: Services, id: string, rootId: string, me: number) {
    const { api, chats, files } = services;
    super(services, new ThreadConversation(api.forThisLogin(), chats, id, me, files, rootId));
    const chat = conversationAt(id);
    if (chat) this.conversation.startFrom(chat);
  }

  override open(): () => void {
    const { id } = this.conversation;
    const topics = topicStoreOf(id);
    const inBackground = (load: Promise<void>) => void load.catch(() => {});
    inBackground(topics.ensureLoaded());
    const stops = [
      super.open(),
      this.services.chats.onEvent((event) => {
        if (event.conversation_id === id && refreshesTopics(event)) inBackground(topics.load());
      }),
    ];
    return () => {
      for (const stop of stops.toReversed()) stop();
    };
  }
}

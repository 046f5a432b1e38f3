import type { Conversation } from '../conversation/conversation';
import { type Entry, destinationKey } from './entry';
import type { Outbox } from './outbox';

export interface OutboxScreen {
  /** The feed shows what was sent from here. */
  sent(entry: Entry): void;
  /** `here` is false for another topic or thread of the chat. */
  failed(entry: Entry, here: boolean): void;
}

/** Keeps an open conversation in step with what is sent into its chat, and tells its screen how that went. The result ends it. */
export function followOutbox(outbox: Outbox, conversation: Conversation, screen: OutboxScreen): () => void {
  let arrived: Entry[] = [];
  let reading = false;
  /** Reads once for all that has arrived meanwhile. */
  const read = async () => {
    if (reading) return;
    reading = true;
    while (arrived.length > 0) {
      const entries = arrived;
      arrived = [];
      await conversation.readAfterChange(async (poll) => {
        await conversation.loadNewer(poll);
        outbox.forget(entries.map(({ key }) => key));
        for (const entry of entries.splice(0)) screen.sent(entry);
      });
    }
    reading = false;
  };
  const stop = outbox.onEvent(({ what, entry }) => {
    const { destination, content, scheduled } = entry;
    if (destination.id !== conversation.id) return false;
    const here = destinationKey(destination) === destinationKey(conversation);
    if (what === 'failed') return void screen.failed(entry, here);
    const edited = content?.kind === 'text' && content.context?.kind === 'edit' ? content.context.message.id : null;
    if (scheduled) conversation.scheduledVersion.set((version) => version + 1);
    else if (edited !== null) void conversation.readAfterChange(() => conversation.refreshFrom(edited));
    else {
      arrived.push(entry);
      void read();
      return here;
    }
    return false;
  });
  return () => {
    stop();
    outbox.forget(
      outbox.entries.get().flatMap(({ destination, key }) => (destinationKey(destination) === destinationKey(conversation) ? key : [])),
    );
  };
}

import type { Conversation } from '../conversation/conversation';
import { type Entry, destinationKey } from './entry';
import type { Outbox } from './outbox';

export interface OutboxScreen {
  /** The feed now contains a message that was sent from here. */
  sent(entry: Entry): void;
  /** `here` is false for another topic or thread of the chat. */
  failed(entry: Entry, here: boolean): void;
}

/**
 * Loads what the outbox has sent to an open conversation, and tells the conversation's screen whether sending succeeded. Returns a function
 * that stops this.
 */
export function followOutbox(outbox: Outbox, conversation: Conversation, screen: OutboxScreen): () => void {
  let arrived: Entry[] = [];
  let reading = false;
  /** A single read covers all messages that were sent meanwhile. */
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

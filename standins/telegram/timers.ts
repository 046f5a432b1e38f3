import type { Client } from './client';
import { deleteFrom } from './handlers/sending';
import type { Chat, Message } from './world';

const LONGEST_S = 2_000_000;

/** Starts the auto-delete timers of messages that were seen in a secret chat. */
export function startTimers(client: Client, chat: Chat, seen: readonly Message[]): void {
  const seconds = chat.record.message_auto_delete_time;
  if (chat.record.type['@type'] !== 'chatTypeSecret' || !seconds || seconds > LONGEST_S) return;
  for (const message of seen) {
    // The timer of a self-destructing picture starts when it is opened.
    if (message.self_destruct_in || message.self_destruct_type) continue;
    message.self_destruct_in = seconds;
    client.later(seconds * 1000, () => deleteFrom(client, chat, [message.id]));
  }
}

import { useEffect, useState } from 'react';
import { latestOnly } from '../../core/latest-only';
import type { td, TdClient, TdUpdate } from '../../tg-core';

export const listScheduled = async (client: TdClient, chat_id: number): Promise<td.message[]> =>
  ((await client.invoke({ '@type': 'getChatScheduledMessages', chat_id })).messages ?? []).filter(Boolean);

export const sendNow = (client: TdClient, chat_id: number, message_id: number): Promise<unknown> =>
  client.invoke({ '@type': 'editMessageSchedulingState', chat_id, message_id });

/** Whether the update may change the list of scheduled messages. While the list is loading, any message may belong to it. */
function changes(update: TdUpdate, chat: number, listed: readonly td.message[] | null): boolean {
  const has = (id: number) => listed?.some((message) => message.id === id) ?? true;
  switch (update['@type']) {
    case 'updateNewMessage':
      return update.message.chat_id === chat && update.message.scheduling_state !== undefined;
    case 'updateMessageSendSucceeded':
    case 'updateMessageSendFailed':
      return update.message.chat_id === chat && (update.message.scheduling_state !== undefined || has(update.old_message_id));
    case 'updateDeleteMessages':
      return update.chat_id === chat && update.message_ids.some(has);
    case 'updateMessageContent':
      return update.chat_id === chat && has(update.message_id);
    default:
      return false;
  }
}

interface Scheduled {
  messages: readonly td.message[];
  failure: unknown;
  loaded: boolean;
}
const NONE: Scheduled = { messages: [], failure: null, loaded: false };

/** The scheduled messages of a chat, kept up to date. */
export function useScheduled(client: TdClient, chat: number): Scheduled {
  const [state, setState] = useState(NONE);
  useEffect(() => {
    const start = latestOnly();
    let listed: readonly td.message[] | null = null;
    const load = () => {
      const isLatest = start();
      listed = null;
      listScheduled(client, chat).then(
        (messages) => {
          if (!isLatest()) return;
          listed = messages;
          setState({ messages, failure: null, loaded: true });
        },
        (failure: unknown) => isLatest() && setState((old) => ({ ...old, failure })),
      );
    };
    load();
    const stop = client.onUpdate((update) => changes(update, chat, listed) && load());
    return () => {
      start();
      stop();
    };
  }, [client, chat]);
  return state;
}

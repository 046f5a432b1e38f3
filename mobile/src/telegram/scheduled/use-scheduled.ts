import { useEffect, useState } from 'react';
import type { td, TdClient, TdUpdate } from '../../tg-core';

export const listScheduled = async (client: TdClient, chat_id: number): Promise<td.message[]> =>
  ((await client.invoke({ '@type': 'getChatScheduledMessages', chat_id })).messages ?? []).filter(Boolean);

export const sendNow = (client: TdClient, chat_id: number, message_id: number): Promise<unknown> =>
  client.invoke({ '@type': 'editMessageSchedulingState', chat_id, message_id });

/** Whether the list may be another one now. */
function changes(update: TdUpdate, chat: number): boolean {
  if (update['@type'] === 'updateNewMessage') return update.message.chat_id === chat && update.message.scheduling_state !== undefined;
  if (update['@type'] === 'updateMessageSendSucceeded') return update.message.chat_id === chat;
  return (update['@type'] === 'updateDeleteMessages' || update['@type'] === 'updateMessageContent') && update.chat_id === chat;
}

interface Scheduled {
  messages: readonly td.message[];
  failure: unknown;
  loaded: boolean;
}
const NONE: Scheduled = { messages: [], failure: null, loaded: false };

/** The messages that wait for their time in a chat, as they come and go. */
export function useScheduled(client: TdClient, chat: number): Scheduled {
  const [state, setState] = useState(NONE);
  useEffect(() => {
    let turn = 0;
    const load = () => {
      const own = ++turn;
      listScheduled(client, chat).then(
        (messages) => own === turn && setState({ messages, failure: null, loaded: true }),
        (failure: unknown) => own === turn && setState((old) => ({ ...old, failure })),
      );
    };
    load();
    const stop = client.onUpdate((update) => changes(update, chat) && load());
    return () => {
      turn = -1;
      stop();
    };
  }, [client, chat]);
  return state;
}

import { useEffect, useMemo } from 'react';
import type { td, TgAccount } from '../../tg-core';

export interface Opened {
  /** Call this when the content is shown or starts to play. */
  begin(): void;
  /** Call this when the content has been seen or played to its end. */
  end(): void;
}

/**
 * Tells Telegram that a message's content was opened. Content that can be viewed only once is deleted at that moment, so Telegram is told
 * only when it ends or leaves the screen.
 */
export function useOpened({ client }: TgAccount, { chat_id, id, self_destruct_type: ends }: td.message): Opened {
  const once = ends?.['@type'] === 'messageSelfDestructTypeImmediately';
  const opened = useMemo(() => {
    let begun = false;
    const tell = () => void client.invoke({ '@type': 'openMessageContent', chat_id, message_id: id }).catch(() => {});
    return {
      begin() {
        if (once) begun = true;
        else tell();
      },
      end() {
        if (begun) tell();
        begun = false;
      },
    };
  }, [client, chat_id, id, once]);
  useEffect(() => opened.end, [opened]);
  return opened;
}

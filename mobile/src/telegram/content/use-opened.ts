import { useEffect, useMemo } from 'react';
import type { td, TgAccount } from '../../tg-core';

export interface Opened {
  /** It is shown, or plays. */
  begin(): void;
  /** It was seen or heard to its end. */
  end(): void;
}

/** Tells Telegram that a message's content was opened. What is to be seen once is destroyed in that moment: so not before it has left the screen. */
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

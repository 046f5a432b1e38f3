import { use, useMemo } from 'react';
import type { td } from '../../tg-core';
import { nav } from '../../ui/nav';
import type { ContentProps } from '../content/props';
import { openWebApp } from '../mini-apps/open';
import { OpenDraft } from './open-draft';
import { type ButtonContext, pressButton } from './press-button';

/** Returns a function that handles a press of one of the message's buttons. */
export function useInlineButtonPress({
  account,
  message,
  onLink,
}: ContentProps): (type: td.InlineKeyboardButtonType, label: string) => void {
  const draft = use(OpenDraft);
  return useMemo(() => {
    const context: ButtonContext = {
      client: account.client,
      message,
      onLink,
      write: draft && ((text) => draft.suggest(text)),
      openApp: (app) => openWebApp(nav, account, { chat: message.chat_id, kind: 'button', ...app }),
    };
    return (type, label) => void pressButton(context, type, label);
  }, [account, message, onLink, draft]);
}

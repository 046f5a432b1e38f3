import { use, useCallback } from 'react';
import type { td } from '../../tg-core';
import type { ContentProps } from '../content/props';
import { OpenDraft } from './open-draft';
import { pressButton } from './press-button';

/** Does what a button of the message is there for. */
export function useButtonPress({ account, message, onLink }: ContentProps): (type: td.InlineKeyboardButtonType) => void {
  const { client } = account;
  const draft = use(OpenDraft);
  return useCallback(
    (type) => void pressButton({ client, message, onLink, write: draft && ((text) => draft.suggest(text)) }, type),
    [client, message, onLink, draft],
  );
}

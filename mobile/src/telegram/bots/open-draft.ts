import { createContext } from 'react';
import type { TgDraft } from '../chat/draft';

/** The draft of the chat whose messages are shown. Null if the user can't write there. */
export const OpenDraft = createContext<TgDraft | null>(null);

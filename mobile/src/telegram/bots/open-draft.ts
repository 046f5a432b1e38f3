import { createContext } from 'react';
import type { TgDraft } from '../chat/draft';

/** What is being written into the chat whose messages are shown; null where nobody can write. */
export const OpenDraft = createContext<TgDraft | null>(null);

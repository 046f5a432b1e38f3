import type { ScreenDef } from '../../ui/desktop/stack';

/** The screens of team chats. */
export const chatScreenDefs: readonly ScreenDef[] = [];

import type { ScreenDef } from '../../ui/desktop/stack';
import { ChatScreen } from './chat/chat-screen';

/** The screens of team chats. */
export const chatScreenDefs: readonly ScreenDef[] = [{ name: 'Chat', component: ChatScreen }];

import type { ScreenDef } from '../../ui/desktop/stack';
import { ArchiveScreen } from './archive';
import { ChatScreen } from './chat/chat-screen';
import { DevicesScreen } from './devices';
import { FolderEditScreen } from './folder-edit';
import { NewGroupScreen } from './new-group';
import { ProfileScreen } from './profile';

/** The screens of team chats. */
export const chatScreenDefs: readonly ScreenDef[] = [
  { name: 'Chat', component: ChatScreen },
  { name: 'Profile', component: ProfileScreen },
  { name: 'Devices', component: DevicesScreen },
  { name: 'NewGroup', component: NewGroupScreen },
  { name: 'FolderEdit', component: FolderEditScreen },
  { name: 'Archive', component: ArchiveScreen },
];

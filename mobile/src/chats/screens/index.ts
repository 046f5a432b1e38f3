import type { ScreenDef } from '../../ui/desktop/stack';
import { ArchiveScreen } from './archive';
import { ChatScreen } from './chat/chat-screen';
import { DevicesScreen } from './devices';
import { EditHistoryScreen } from './edit-history';
import { FolderEditScreen } from './folder-edit';
import { NewGroupScreen } from './new-group';
import { PollComposeScreen } from './poll-compose';
import { ProfileScreen } from './profile';
import { QuoteScreen } from './quote';
import { ReadersScreen } from './readers';
import { ThreadScreen } from './thread/thread-screen';

/** The screens of team chats. */
export const chatScreenDefs: readonly ScreenDef[] = [
  { name: 'Chat', component: ChatScreen },
  { name: 'Thread', component: ThreadScreen },
  { name: 'Quote', component: QuoteScreen },
  { name: 'Readers', component: ReadersScreen },
  { name: 'EditHistory', component: EditHistoryScreen },
  { name: 'PollCompose', component: PollComposeScreen },
  { name: 'Profile', component: ProfileScreen },
  { name: 'Devices', component: DevicesScreen },
  { name: 'NewGroup', component: NewGroupScreen },
  { name: 'FolderEdit', component: FolderEditScreen },
  { name: 'Archive', component: ArchiveScreen },
];

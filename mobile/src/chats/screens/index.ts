import type { ScreenDef } from '../../ui/desktop/stack';
import { ArchiveScreen } from './archive';
import { ChatScreen } from './chat/chat-screen';
import { DevicesScreen } from './devices';
import { EditHistoryScreen } from './edit-history';
import { FolderEditScreen } from './folder-edit';
import { ChatInfoScreen } from './info/info-screen';
import { NewGroupScreen } from './new-group';
import { PollComposeScreen } from './poll-compose';
import { ProfileScreen } from './profile';
import { QuoteScreen } from './quote';
import { ReadersScreen } from './readers';
import { ScheduledScreen } from './scheduled/scheduled-screen';
import { ThreadScreen } from './thread/thread-screen';
import { TopicEditScreen } from './topics/topic-edit-screen';
import { TopicsScreen } from './topics/topics-screen';
import { MediaScreen } from './media/media-screen';
import { RoundRecorderScreen } from './round-recorder';
import { ForwardScreen } from './forward';
import { SecretComposeScreen } from './secret/compose-screen';
import { SecretOpenScreen } from './secret/open-screen';
import { AvatarCropScreen } from './crop/crop-screen';

/** The screens of team chats. */
export const chatScreenDefs: readonly ScreenDef[] = [
  { name: 'Chat', component: ChatScreen },
  { name: 'ChatInfo', component: ChatInfoScreen },
  { name: 'Topics', component: TopicsScreen, getId: ({ id }) => String(id) },
  { name: 'TopicEdit', component: TopicEditScreen },
  { name: 'Scheduled', component: ScheduledScreen },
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
  { name: 'Media', component: MediaScreen },
  { name: 'RoundRecorder', component: RoundRecorderScreen },
  { name: 'Forward', component: ForwardScreen },
  { name: 'SecretCompose', component: SecretComposeScreen },
  { name: 'SecretOpen', component: SecretOpenScreen },
  { name: 'AvatarCrop', component: AvatarCropScreen },
];

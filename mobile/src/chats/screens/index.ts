import { GroupCallScreen } from '../../calls/screens';
import type { ScreenDef } from '../../ui/desktop/stack';
import { ArchiveScreen } from './archive';
import { AvatarCropScreen } from './crop/crop-screen';
import { DevicesScreen } from './devices';
import { EditHistoryScreen } from './edit-history';
import { FolderEditScreen } from './folder-edit';
import { ForwardScreen } from './forward';
import { ChatInfoScreen } from './info/info-screen';
import { MediaScreen } from './media/media-screen';
import { NewGroupScreen } from './new-group';
import { PollComposeScreen } from './poll-compose';
import { ProfileScreen } from './profile';
import { QuoteScreen } from './quote';
import { ReadersScreen } from './readers';
import { RoundRecorderScreen } from './round-recorder';
import { ScheduledScreen } from './scheduled/scheduled-screen';
import { SecretComposeScreen } from './secret/compose-screen';
import { SecretOpenScreen } from './secret/open-screen';
import { ThreadScreen } from './thread/thread-screen';
import { TopicEditScreen } from './topics/topic-edit-screen';
import { TopicsScreen } from './topics/topics-screen';

export { ChatScreen } from './chat/chat-screen';
export { OutgoingSecret } from './secret/outgoing-secret';
export { ImageScreen } from './media/image-screen';

/** In the window every screen fills its region, however it is presented. */
type Presented = ScreenDef & { presentation?: 'modal' | 'fullScreenModal' };

/** The screens around a team chat. */
export const chatScreenDefs: readonly Presented[] = [
  { name: 'ChatInfo', component: ChatInfoScreen },
  { name: 'Topics', component: TopicsScreen, getId: ({ id }) => String(id) },
  { name: 'TopicEdit', component: TopicEditScreen, presentation: 'modal' },
  { name: 'Thread', component: ThreadScreen, getId: ({ rootId }) => String(rootId) },
  { name: 'EditHistory', component: EditHistoryScreen },
  { name: 'Quote', component: QuoteScreen, presentation: 'modal' },
  { name: 'Media', component: MediaScreen },
  { name: 'RoundRecorder', component: RoundRecorderScreen, presentation: 'fullScreenModal' },
  { name: 'PollCompose', component: PollComposeScreen, presentation: 'modal' },
  { name: 'Forward', component: ForwardScreen, presentation: 'modal' },
  { name: 'Readers', component: ReadersScreen },
  { name: 'Scheduled', component: ScheduledScreen },
  { name: 'SecretCompose', component: SecretComposeScreen, presentation: 'modal' },
  { name: 'SecretOpen', component: SecretOpenScreen, presentation: 'modal' },
  { name: 'Archive', component: ArchiveScreen },
  { name: 'FolderEdit', component: FolderEditScreen, presentation: 'modal' },
  { name: 'Profile', component: ProfileScreen },
  { name: 'AvatarCrop', component: AvatarCropScreen, presentation: 'fullScreenModal' },
  { name: 'Devices', component: DevicesScreen },
  { name: 'NewGroup', component: NewGroupScreen, presentation: 'modal' },
  { name: 'GroupCall', component: GroupCallScreen, presentation: 'fullScreenModal', headerShown: false },
];

import { t } from '../../../i18n';
import type { Navigation } from '../../../ui/desktop/stack';
import type { MenuEntry } from '../../../ui/menus';
import type { Conversation } from '../../conversation';

export interface AttachContext {
  conversation: Conversation;
  navigation: Navigation;
}

const pollItem = ({ conversation, navigation }: AttachContext): MenuEntry => ({
  title: t('poll_new'),
  onPress: () => navigation.navigate('PollCompose', { id: conversation.id }),
});

/** What can be sent besides a text. */
export const attachMenu = (context: AttachContext): MenuEntry[] => [pollItem(context)];

import { t } from '../../../i18n';
import type { Navigation } from '../../../ui/stack';
import type { MenuEntry } from '../../../ui/menus';
import type { Conversation } from '../../conversation/conversation';
import type { ConversationDetail } from '../../messages/records';
import { GENERAL } from '../../topics/topic-rules';

interface SecretPlace {
  conversation: Conversation;
  detail: ConversationDetail;
  navigation: Navigation;
  inThread: boolean;
}

/** The attach menu's entry for a one-time secret; null where none can be sent. */
export function secretItem({ conversation, detail, navigation, inThread }: SecretPlace): MenuEntry | null {
  // The site always adds the message of a secret to the chat itself, never to a topic or a thread.
  if (detail.saved || inThread || (conversation.feedTopic() ?? GENERAL) !== GENERAL) return null;
  return { title: t('secret_new'), onPress: () => navigation.navigate('SecretCompose', { id: conversation.id }) };
}

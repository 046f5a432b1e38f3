import type { Navigation } from '../../../ui/desktop/stack';
import type { MenuEntry } from '../../../ui/menus';
import type { Conversation } from '../../conversation';
import type { ConversationDetail } from '../../records';

interface SecretPlace {
  conversation: Conversation;
  detail: ConversationDetail;
  navigation: Navigation;
  inThread: boolean;
}

/** The attach menu's entry for a one-time secret; null where none can be sent. */
export const secretItem = (_: SecretPlace): MenuEntry | null => null;

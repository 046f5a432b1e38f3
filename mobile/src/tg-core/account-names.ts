import type { TgAccount } from './account';
import { userName } from './core-store';
import { chatTitle } from './chat-row';
import type { SenderNames } from './service-line';

/** Returns the full name of a message's sender. */
export const accountNames =
  ({ core, chats }: Pick<TgAccount, 'core' | 'chats'>): SenderNames =>
  (sender) =>
    sender['@type'] === 'messageSenderUser' ? userName(core.users.get(sender.user_id)) : chatTitle(chats.chats.get(sender.chat_id));

import { t } from '../../i18n';
import { userName, type td, type TdClient, type TgAccount } from '../../tg-core';

/** The self-destruct timers, in seconds after a message was seen. 0 turns the timer off. */
export const SECRET_TIMERS = [0, 1, 2, 3, 4, 5, 10, 15, 30, 60, 3600, 86_400, 604_800] as const;

type Stores = Pick<TgAccount, 'core' | 'chats'>;
export type SecretState = 'ready' | 'pending' | 'closed';

const typeOf = ({ chats }: Pick<Stores, 'chats'>, chatId: number): td.ChatType | undefined => chats.chats.get(chatId)?.type;

/** Returns TDLib's record of a secret chat; undefined for any other chat. */
export function secretChat(account: Stores, chatId: number): td.secretChat | undefined {
  const type = typeOf(account, chatId);
  return type?.['@type'] === 'chatTypeSecret' ? account.core.secretChats.get(type.secret_chat_id) : undefined;
}

export function secretState(account: Stores, chatId: number): SecretState | null {
  const secret = secretChat(account, chatId);
  if (!secret) return null;
  if (secret.state['@type'] === 'secretChatStateReady') return 'ready';
  return secret.state['@type'] === 'secretChatStatePending' ? 'pending' : 'closed';
}

/** Returns the other person in a private or secret chat. */
export function partnerOf(account: Stores, chatId: number): td.user | undefined {
  const type = typeOf(account, chatId);
  return type && 'user_id' in type ? account.core.users.get(type.user_id) : undefined;
}

/** Returns the reason why nothing can be sent in a secret chat. Null if it is open, and for any other chat. */
export function secretNotice(account: Stores, chatId: number): string | null {
  const state = secretState(account, chatId);
  if (state === 'pending') return t('tg_secret_pending', { name: userName(partnerOf(account, chatId)) });
  return state === 'closed' ? t('tg_secret_closed') : null;
}

export function timerLabel(seconds: number): string {
  switch (seconds) {
    case 0:
      return t('tg_secret_timer_off');
    case 60:
      return t('tg_secret_timer_minute');
    case 3600:
      return t('tg_secret_timer_hour');
    case 86_400:
      return t('tg_secret_timer_day');
    case 604_800:
      return t('tg_secret_timer_week');
    default:
      // The other side may have set a timer that isn't in our list.
      return t('tg_secret_timer_seconds', { count: seconds });
  }
}

export async function startSecretChat(client: TdClient, userId: number): Promise<number> {
  const { id } = await client.invoke({ '@type': 'createNewSecretChat', user_id: userId });
  return id;
}

/** Closes a secret chat. Its messages are deleted first, since a closed chat can't delete them on the other device. */
export async function closeSecretChat(account: Pick<TgAccount, 'client' | 'core' | 'chats'>, chatId: number): Promise<void> {
  const type = typeOf(account, chatId);
  if (type?.['@type'] !== 'chatTypeSecret') return;
  const { client } = account;
  const hadMessages = secretState(account, chatId) === 'ready';
  const history = { '@type': 'deleteChatHistory', chat_id: chatId, remove_from_chat_list: false, revoke: true } as const;
  const [deleted] = await Promise.allSettled([client.invoke(history)]);
  await client.invoke({ '@type': 'closeSecretChat', secret_chat_id: type.secret_chat_id });
  // A chat that wasn't open yet has no messages, so TDLib refuses to delete them.
  if (hadMessages && deleted.status === 'rejected') throw deleted.reason;
}

export async function setTimer(client: TdClient, chatId: number, seconds: number): Promise<void> {
  if (!SECRET_TIMERS.some((timer) => timer === seconds)) throw new Error(`Unsupported self-destruct timer ${seconds}`);
  await client.invoke({ '@type': 'setChatMessageAutoDeleteTime', chat_id: chatId, message_auto_delete_time: seconds });
}

/** Tells the other side that these messages were captured in a screenshot. */
export async function screenshotTaken(client: TdClient, chatId: number, messageIds: number[]): Promise<void> {
  const source = { '@type': 'messageSourceScreenshot' } as const;
  await client.invoke({ '@type': 'viewMessages', chat_id: chatId, message_ids: messageIds, source, force_read: true });
}

import { type td, type TgAccount, userName } from '../../tg-core';
import type { TgCallRecord } from './rows';

const LIMIT = 50;

function recordOf(account: TgAccount, { id, chat_id, is_outgoing, date }: td.message, call: td.messageCall): TgCallRecord {
  const type = account.chats.chats.get(chat_id)?.type;
  const isDeclined = call.discard_reason['@type'] === 'callDiscardReasonDeclined';
  return {
    account: account.key,
    chatId: chat_id,
    messageId: id,
    userId: type?.['@type'] === 'chatTypePrivate' ? type.user_id : chat_id,
    video: call.is_video,
    direction: is_outgoing ? 'out' : 'in',
    status: call.duration > 0 ? 'answered' : isDeclined ? 'declined' : 'missed',
    startedAt: date,
    durationS: call.duration,
  };
}

/** The newest calls of a Telegram account. */
export async function telegramCalls(account: TgAccount, offset = ''): Promise<{ calls: TgCallRecord[]; next: string }> {
  const { messages, next_offset } = await account.client.invoke({
    '@type': 'searchCallMessages',
    offset,
    limit: LIMIT,
    only_missed: false,
  });
  const calls = messages.flatMap((message) =>
    message.content['@type'] === 'messageCall' ? recordOf(account, message, message.content) : [],
  );
  return { calls, next: next_offset };
}

/** Returns the name of the other person in a Telegram call; empty if unknown. */
export const telegramTitle = (account: TgAccount | undefined, { userId, chatId }: TgCallRecord): string =>
  userName(account?.core.users.get(userId)) || account?.chats.chats.get(chatId)?.title || '';

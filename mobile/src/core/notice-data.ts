import type { NotificationResponse, PresentedNotice } from '../desktop/notifications';

export type NoticeData = Record<string, unknown>;

/** The target of a notification from the organisation's site. */
export type PushRoute =
  | { type: 'instagram'; account: string; kind: 'comment' | 'message' }
  | { type: 'notifications' }
  | { type: 'chat'; conversationId: string; groupCall?: true };

const ULID = '[0-7][0-9a-hjkmnp-tv-z]{25}';
const CONVERSATION = new RegExp(`^${ULID}$`, 'i');
const CHAT_LINK = new RegExp(`^https://[^/?#]+/chat\\?c=(${ULID})$`, 'i');
const NOTIFICATIONS_LINK = /^https:\/\/[^/?#]+\/notifications$/i;

export const extractData = (shown: PresentedNotice | NotificationResponse['notification']): NoticeData => shown.request.content.data;

const text = (value: unknown): string | null => (typeof value === 'string' ? value : null);

export function routeFromData(data: NoticeData): PushRoute | null {
  const account = text(data['ig_account']);
  const tag = text(data['tag']) ?? '';
  const url = text(data['url']) ?? '';
  if (account !== null) {
    return /^\d{1,32}$/.test(account) ? { type: 'instagram', account, kind: tag.endsWith('-comment') ? 'comment' : 'message' } : null;
  }
  if (NOTIFICATIONS_LINK.test(url) || tag.startsWith('system-')) return { type: 'notifications' };
  const named = text(data['conversation_id']) ?? CHAT_LINK.exec(url)?.[1] ?? '';
  if (!CONVERSATION.test(named)) return null;
  // The site writes its ids in lower case, and chats are looked up by the exact text.
  const conversationId = named.toLowerCase();
  return tag.startsWith('call-') ? { type: 'chat', conversationId, groupCall: true } : { type: 'chat', conversationId };
}

export interface TelegramTarget {
  account: string;
  chat: number | null;
}

export function telegramTarget(data: NoticeData): TelegramTarget | null {
  const account = text(data['tg_account']);
  if (account === null) return null;
  const chat = data['tg_chat'] === undefined || data['tg_chat'] === null ? NaN : Number(data['tg_chat']);
  return { account, chat: Number.isFinite(chat) ? chat : null };
}

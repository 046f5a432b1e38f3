import { scheduleNotificationAsync } from '../desktop/notifications';
import { t } from '../i18n';
import type { TgAccount } from './account';
import type { TgAccounts } from './accounts';
import { previewText, type TgPreview } from './preview';

export interface TgNotice {
  id: string;
  account: string;
  /** 0 if the notification belongs to no chat. */
  chatId: number;
  title: string;
  preview: TgPreview | null;
  kind: 'message' | 'secret_chat' | 'call' | 'push';
  silent: boolean;
  showPreview: boolean;
}

/** Shows and removes an account's notifications. */
export interface NoticePort {
  show(notice: TgNotice): void;
  remove(id: string): void;
}

function bodyOf({ kind, preview, showPreview }: TgNotice): string {
  if (kind === 'secret_chat') return t('tg_notify_secret_chat');
  if (kind === 'call') return t('tg_notify_call');
  return showPreview && preview ? previewText(preview) : t('tg_notify_new_message');
}

/** Shows a notification. If the user has several accounts, the title names the account. */
export function presentTelegram(notice: TgNotice, account: string | null): Promise<unknown> {
  const { id, title, silent, chatId } = notice;
  const names = [title, account === null ? '' : t('tg_notify_title', { account })].filter(Boolean);
  const content = {
    title: names.join(' · ') || t('tg_notify_channel'),
    body: bodyOf(notice),
    ...(!silent && { sound: 'default' }),
    data: { tg_account: notice.account, ...(chatId !== 0 && { tg_chat: chatId }) },
  };
  return scheduleNotificationAsync({ identifier: id, content, trigger: { channelId: 'telegram' } });
}

/** Tells the user that an account was signed out, as all its chats disappear. */
export function presentSignedOut(name: string): Promise<unknown> {
  const content = { title: t('tg_notify_channel'), body: t('tg_signed_out', { name }), sound: 'default' };
  return scheduleNotificationAsync({ content, trigger: { channelId: 'telegram' } });
}

/** The account's own first name as a label, if the user has several accounts. */
export const ownLabel = (accounts: TgAccounts, account: TgAccount): string | null =>
  accounts.ready().length > 1 ? account.me?.first_name || null : null;

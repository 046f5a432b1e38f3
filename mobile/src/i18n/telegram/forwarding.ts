import type { Translation } from '../dictionary';

export const en = {
  tg_fwd_to_telegram: 'Share to Telegram',
  tg_fwd_warning_title: 'This leaves the end-to-end encrypted chat',
  tg_fwd_warning_text: 'Telegram chats are not end-to-end encrypted: Telegram’s servers can read what you send there. Share it anyway?',
  tg_fwd_continue: 'Share to Telegram',
  tg_fwd_pick: 'Choose a Telegram chat',
  tg_fwd_sent: 'Shared to Telegram.',
  tg_fwd_to_ours: 'Forward to Tessarine',
  tg_fwd_pick_ours: 'Choose a Tessarine chat',
  tg_fwd_header: 'Forwarded from Telegram',
  tg_fwd_sending: 'Sending…',
  tg_fwd_done: 'Forwarded to Tessarine.',
  tg_fwd_refused_protected: 'The sender does not allow saving or forwarding this.',
  tg_fwd_refused_too_large: 'This file is larger than Tessarine’s limit of :max MB.',
  tg_fwd_refused_unsupported: 'This kind of message cannot be forwarded to Tessarine.',
} as const;

export const uk: Translation<typeof en> = {
  tg_fwd_to_telegram: 'Поділитися в Telegram',
  tg_fwd_warning_title: 'Це залишає наскрізно зашифрований чат',
  tg_fwd_warning_text:
    'Чати Telegram не мають наскрізного шифрування: сервери Telegram можуть прочитати те, що ви туди надсилаєте. Однаково поділитися?',
  tg_fwd_continue: 'Поділитися в Telegram',
  tg_fwd_pick: 'Виберіть чат Telegram',
  tg_fwd_sent: 'Надіслано в Telegram.',
  tg_fwd_to_ours: 'Переслати в Tessarine',
  tg_fwd_pick_ours: 'Виберіть чат Tessarine',
  tg_fwd_header: 'Переслано з Telegram',
  tg_fwd_sending: 'Надсилання…',
  tg_fwd_done: 'Переслано в Tessarine.',
  tg_fwd_refused_protected: 'Відправник не дозволяє зберігати чи пересилати це.',
  tg_fwd_refused_too_large: 'Цей файл більший за межу Tessarine у :max МБ.',
  tg_fwd_refused_unsupported: 'Такий тип повідомлень не можна переслати в Tessarine.',
};

import type { Translation } from '../dictionary';

export const en = {
  tg_notify_channel: 'Telegram',
  tg_notify_title: 'Telegram · :account',
  tg_notify_new_message: 'New message',
  tg_notify_secret_chat: 'New secret chat',
  tg_notify_call: 'Telegram call',
  tg_notify_fallback: 'Telegram notifications arrive only while the app is open.',
  tg_notify_hint_close: 'Hide this hint',
} as const;

export const uk: Translation<typeof en> = {
  tg_notify_channel: 'Telegram',
  tg_notify_title: 'Telegram · :account',
  tg_notify_new_message: 'Нове повідомлення',
  tg_notify_secret_chat: 'Новий секретний чат',
  tg_notify_call: 'Дзвінок Telegram',
  tg_notify_fallback: 'Сповіщення Telegram надходять, лише поки застосунок відкрито.',
  tg_notify_hint_close: 'Приховати цю підказку',
};

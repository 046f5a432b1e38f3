import type { Translation } from '../dictionary';

export const en = {
  tg_secret_start: 'Start a secret chat',
  tg_secret_start_confirm:
    'Start a secret chat with :name? Its messages are end-to-end encrypted by Telegram and stay on this phone and theirs only.',
  tg_secret_pending: 'Waiting for :name to come online…',
  tg_secret_closed: 'This secret chat was closed.',
  tg_secret_timer: 'Self-destruct timer',
  tg_secret_timer_off: 'Off',
  tg_secret_timer_seconds: ':count s',
  tg_secret_timer_minute: '1 min',
  tg_secret_timer_hour: '1 hour',
  tg_secret_timer_day: '1 day',
  tg_secret_timer_week: '1 week',
  tg_secret_key: 'Encryption key',
  tg_secret_key_hint: 'If this picture is the same on :name’s phone, your secret chat is end-to-end encrypted.',
  tg_secret_close: 'Close the secret chat',
  tg_secret_close_confirm: 'Close this secret chat? Its messages are deleted on both phones.',
  tg_secret_self_destruct: 'Disappears in :time',
  tg_secret_screenshot: 'Taking a screenshot here notifies :name.',
} as const;

export const uk: Translation<typeof en> = {
  tg_secret_start: 'Почати секретний чат',
  tg_secret_start_confirm:
    'Почати секретний чат? Його повідомлення наскрізно зашифровано, вони залишаються лише на цьому телефоні та на пристрої, яким користується :name.',
  tg_secret_pending: 'Чекаємо, поки :name буде в мережі…',
  tg_secret_closed: 'Цей секретний чат закрито.',
  tg_secret_timer: 'Таймер самознищення',
  tg_secret_timer_off: 'Вимкнено',
  tg_secret_timer_seconds: ':count с',
  tg_secret_timer_minute: '1 хв',
  tg_secret_timer_hour: '1 година',
  tg_secret_timer_day: '1 день',
  tg_secret_timer_week: '1 тиждень',
  tg_secret_key: 'Ключ шифрування',
  tg_secret_key_hint: 'Якщо :name бачить на своєму телефоні таке саме зображення, ваш секретний чат наскрізно зашифровано.',
  tg_secret_close: 'Закрити секретний чат',
  tg_secret_close_confirm: 'Закрити цей секретний чат? Його повідомлення буде видалено на обох телефонах.',
  tg_secret_self_destruct: 'Зникне через :time',
  tg_secret_screenshot: 'Знімок екрана тут повідомить :name.',
};

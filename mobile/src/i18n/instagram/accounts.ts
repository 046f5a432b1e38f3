import type { Translation } from '../dictionary';

export const en = {
  ig_accounts_title: 'Instagram accounts',
  ig_accounts_empty:
    'No Instagram accounts yet. Connect up to three: business or creator accounts through Meta, personal accounts directly.',
  ig_accounts_add_business: 'Connect a business account',
  ig_accounts_business_hidden: 'Business accounts are not set up on this server yet.',
  ig_accounts_limit: 'At most 3 Instagram accounts.',
  ig_accounts_kind_business: 'Business',
  ig_accounts_kind_personal: 'Personal',
  ig_accounts_remove: 'Remove from this device',
  ig_accounts_remove_confirm: 'Remove @:name from Tessarine on this device? Its messages stay on Instagram.',
  ig_accounts_settings: 'Account settings',
  ig_accounts_reconnect: 'Connect again',
  ig_connect_title: 'Connect a business account',
  ig_connect_explain:
    'Instagram opens in your browser. Sign in with the business or creator account and allow Tessarine to read and send its messages, manage comments and publish. Then come back here.',
  ig_connect_privacy:
    'Tessarine’s server only passes the sign-in to this device, sealed, and keeps nothing but which of us connected the account. Messages go between this device and Instagram.',
  ig_connect_start: 'Continue in the browser',
  ig_connect_waiting: 'Waiting for Instagram… Finish in the browser, then return here.',
  ig_connect_cancel: 'Cancel',
  ig_connect_done: '@:name is connected.',
  ig_connect_denied: 'The connection was cancelled on Instagram.',
  ig_connect_taken: 'Another Tessarine user has already connected this account.',
  ig_connect_limit: 'At most 3 Instagram accounts.',
  ig_connect_expired: 'This took too long. Start again.',
  ig_connect_failed: 'Instagram did not complete the connection. Try again.',
  ig_connect_cancelled: 'Cancelled.',
  ig_connect_unavailable: 'Business accounts are not set up on this server yet.',
  ig_connect_duplicate: 'This account is already connected on this device.',
  ig_settings_window:
    'Replies to a customer are possible for 24 hours after their last message (7 days for a person replying by hand). Instagram does not let business accounts start conversations.',
  ig_settings_history: 'Instagram gives business accounts the 20 most recent messages of each conversation.',
  ig_settings_notifications: 'New messages and comments: a notification without text on your phone, through Tessarine’s server.',
} as const;

export const uk: Translation<typeof en> = {
  ig_accounts_title: 'Облікові записи Instagram',
  ig_accounts_empty:
    'Облікових записів Instagram ще немає. Можна підключити до трьох: для бізнесу й авторів — через Meta, особисті — напряму.',
  ig_accounts_add_business: 'Підключити обліковий запис для бізнесу',
  ig_accounts_business_hidden: 'Облікові записи для бізнесу на цьому сервері ще не налаштовано.',
  ig_accounts_limit: 'Можна додати до 3 облікових записів Instagram.',
  ig_accounts_kind_business: 'Для бізнесу',
  ig_accounts_kind_personal: 'Особистий',
  ig_accounts_remove: 'Видалити з цього пристрою',
  ig_accounts_remove_confirm: 'Видалити @:name із Tessarine на цьому пристрої? Повідомлення залишаться в Instagram.',
  ig_accounts_settings: 'Налаштування облікового запису',
  ig_accounts_reconnect: 'Підключити знову',
  ig_connect_title: 'Підключити обліковий запис для бізнесу',
  ig_connect_explain:
    'Instagram відкриється у вашому браузері. Увійдіть в обліковий запис для бізнесу чи автора й дозвольте Tessarine читати й надсилати його повідомлення, керувати коментарями та публікувати. Потім поверніться сюди.',
  ig_connect_privacy:
    'Сервер Tessarine лише передає вхід на цей пристрій у запечатаному вигляді й памʼятає тільки те, хто з нас підключив обліковий запис. Повідомлення йдуть напряму між цим пристроєм та Instagram.',
  ig_connect_start: 'Продовжити у браузері',
  ig_connect_waiting: 'Чекаємо на Instagram… Завершіть у браузері й поверніться сюди.',
  ig_connect_cancel: 'Скасувати',
  ig_connect_done: '@:name підключено.',
  ig_connect_denied: 'Підключення скасовано в Instagram.',
  ig_connect_taken: 'Цей обліковий запис уже підключив інший користувач Tessarine.',
  ig_connect_limit: 'Можна додати до 3 облікових записів Instagram.',
  ig_connect_expired: 'Минуло забагато часу. Почніть знову.',
  ig_connect_failed: 'Instagram не завершив підключення. Спробуйте ще раз.',
  ig_connect_cancelled: 'Скасовано.',
  ig_connect_unavailable: 'Облікові записи для бізнесу на цьому сервері ще не налаштовано.',
  ig_connect_duplicate: 'Цей обліковий запис уже підключено на цьому пристрої.',
  ig_settings_window:
    'Відповідати клієнтові можна протягом 24 годин після його останнього повідомлення (7 днів, якщо людина відповідає вручну). Instagram не дозволяє обліковим записам для бізнесу починати розмову першими.',
  ig_settings_history: 'Instagram надає обліковим записам для бізнесу 20 останніх повідомлень кожної розмови.',
  ig_settings_notifications: 'Нові повідомлення й коментарі: сповіщення без тексту на вашому телефоні, через сервер Tessarine.',
};

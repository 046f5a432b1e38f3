import type { Translation } from '../dictionary';

export const en = {
  alerts_title: 'Notifications',
  alerts_open: 'Notifications',
  alerts_empty: 'All quiet. New secrets, mentions, missed calls and system messages will show up here.',
  alerts_mark_all: 'Mark all as read',
  alerts_someone: 'Someone',
  alerts_system_title: 'System message',
  alert_secret_received: ':name sent you a secret.',
  alert_secret_opened: ':name opened your secret.',
  alert_secret_deleted: 'A secret with :name was deleted.',
  alert_secret_locked: 'A secret with :name was locked after too many wrong passwords.',
  alert_secret_lost: ':name reset their password; your secret to them was deleted.',
  alert_chat_mention: ':name mentioned you in a group chat.',
  alert_chat_scheduled_failed: 'Your scheduled message was not sent: the members of the chat changed. Open the chat to send it again.',
  alert_chat_scheduled_topic: 'Your scheduled message was not sent: its topic was closed or deleted.',
  alert_chat_added: ':name added you to a group chat.',
  alert_call_missed: 'Missed call from :name.',
  alert_account_email_changed: ':name changed your sign-in email. If you did not ask for it, tell another admin at once.',
  alert_unknown: 'A notification.',
} as const;

export const uk: Translation<typeof en> = {
  alerts_title: 'Сповіщення',
  alerts_open: 'Сповіщення',
  alerts_empty: 'Усе спокійно. Тут зʼявляться нові секрети, згадки, пропущені дзвінки та системні повідомлення.',
  alerts_mark_all: 'Позначити все прочитаним',
  alerts_someone: 'Хтось',
  alerts_system_title: 'Системне повідомлення',
  alert_secret_received: ':name надсилає вам секрет.',
  alert_secret_opened: ':name відкриває ваш секрет.',
  alert_secret_deleted: 'Секрет видалено. Співрозмовник: :name.',
  alert_secret_locked: 'Секрет заблоковано: забагато неправильних паролів. Співрозмовник: :name.',
  alert_secret_lost: ':name скидає свій пароль, тому ваш секрет для цієї людини видалено.',
  alert_chat_mention: ':name згадує вас у груповому чаті.',
  alert_chat_scheduled_failed: 'Заплановане повідомлення не надіслано: склад чату змінився. Відкрийте чат, щоб надіслати його ще раз.',
  alert_chat_scheduled_topic: 'Заплановане повідомлення не надіслано: його тему закрито або видалено.',
  alert_chat_added: ':name додає вас до групового чату.',
  alert_call_missed: 'Пропущений дзвінок: :name.',
  alert_account_email_changed:
    'Вашу пошту для входу змінено, адміністратор: :name. Якщо ви про це не просили, негайно повідомте іншого адміністратора.',
  alert_unknown: 'Сповіщення.',
};

import type { Translation } from '../dictionary';

export const en = {
  tg_desktop_calls_hint:
    'Telegram calls work on your phone. On the computer an incoming call shows a banner: decline it here or answer on the phone.',
  tg_desktop_call_incoming: 'Telegram call from :name',
  tg_desktop_call_decline: 'Decline',
  tg_desktop_call_on_phone: 'Answer on your phone',
  tg_desktop_webapp_blocked: 'This mini app cannot open here: its address is not https.',
  tg_desktop_unavailable: 'Telegram stopped working on this computer.',
  tg_desktop_retry: 'Retry',
} as const;

export const uk: Translation<typeof en> = {
  tg_desktop_calls_hint:
    'Дзвінки Telegram працюють на вашому телефоні. На компʼютері вхідний дзвінок показує банер: відхиліть його тут або відповідайте на телефоні.',
  tg_desktop_call_incoming: 'Дзвінок Telegram від :name',
  tg_desktop_call_decline: 'Відхилити',
  tg_desktop_call_on_phone: 'Відповісти на телефоні',
  tg_desktop_webapp_blocked: 'Цей мінізастосунок не можна відкрити тут: його адреса не https.',
  tg_desktop_unavailable: 'Telegram перестав працювати на цьому компʼютері.',
  tg_desktop_retry: 'Спробувати ще раз',
};

import type { Translation } from '../dictionary';

export const en = {
  tg_bot_payments: 'Payments are not available in this app. Open it in Telegram.',
  tg_bot_not_here: 'This button works in Telegram’s own app.',
  tg_bot_copied: 'Copied',
  tg_webapp_title: 'Mini app',
  tg_webapp_close: 'Close',
  tg_webapp_notice: 'Mini apps are web pages made by bot developers, not by Tessarine or Telegram.',
  tg_webapp_way_out: 'To leave, press Esc twice.',
  tg_inline_more: 'More results',
} as const;

export const uk: Translation<typeof en> = {
  tg_bot_payments: 'Платежі недоступні в цьому застосунку. Відкрийте це в Telegram.',
  tg_bot_not_here: 'Ця кнопка працює у власному застосунку Telegram.',
  tg_bot_copied: 'Скопійовано',
  tg_webapp_title: 'Мінізастосунок',
  tg_webapp_close: 'Закрити',
  tg_webapp_notice: 'Мінізастосунки — це вебсторінки розробників ботів, а не Tessarine чи Telegram.',
  tg_webapp_way_out: 'Щоб вийти, двічі натисніть Esc.',
  tg_inline_more: 'Більше результатів',
};

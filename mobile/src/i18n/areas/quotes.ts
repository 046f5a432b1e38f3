import type { Translation } from '../dictionary';

export const en = {
  link_preview_dismiss: 'Remove the link preview',
  reply_with_quote: 'Reply with quote',
  quote_title: 'Quote',
  quote_hint: 'Select the part to quote, then reply.',
  quote_gone: 'This message is no longer here.',
  history_title: 'Edit history',
  history_now: 'Now',
  history_none: 'There are no earlier versions.',
} as const;

export const uk: Translation<typeof en> = {
  link_preview_dismiss: 'Прибрати попередній перегляд посилання',
  reply_with_quote: 'Відповісти з цитатою',
  quote_title: 'Цитата',
  quote_hint: 'Виділіть потрібну частину й відповідайте.',
  quote_gone: 'Цього повідомлення тут уже немає.',
  history_title: 'Історія змін',
  history_now: 'Зараз',
  history_none: 'Попередніх версій немає.',
};

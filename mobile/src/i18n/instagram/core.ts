import type { Translation } from '../dictionary';

export const en = {
  ig_title: 'Instagram',
  ig_mark: 'Instagram · not end-to-end encrypted',
  ig_mark_account: 'Instagram · :account · not end-to-end encrypted',
  ig_source_short: 'IG :number',
  ig_source_section: 'Instagram · :name',
  ig_source_add_title: 'Add an account',
  ig_source_add_telegram: 'Telegram account',
  ig_source_add_instagram: 'Instagram account',
  ig_error_generic: 'Instagram did not answer. Try again.',
  ig_error_rate_limited: 'Instagram asks to slow down. Try again in a few minutes.',
  ig_error_media_limit: 'Too many files are waiting for Instagram. Try again in a while.',
  ig_error_too_long: 'This text is too long for Instagram. Send it in parts.',
  ig_reconnect: 'This account needs connecting again.',
  settings_nav_instagram: 'Instagram',
} as const;

export const uk: Translation<typeof en> = {
  ig_title: 'Instagram',
  ig_mark: 'Instagram · без наскрізного шифрування',
  ig_mark_account: 'Instagram · :account · без наскрізного шифрування',
  ig_source_short: 'IG :number',
  ig_source_section: 'Instagram · :name',
  ig_source_add_title: 'Додати обліковий запис',
  ig_source_add_telegram: 'Обліковий запис Telegram',
  ig_source_add_instagram: 'Обліковий запис Instagram',
  ig_error_generic: 'Instagram не відповів. Спробуйте ще раз.',
  ig_error_rate_limited: 'Instagram просить не поспішати. Спробуйте через кілька хвилин.',
  ig_error_media_limit: 'Забагато файлів чекають на Instagram. Спробуйте трохи згодом.',
  ig_error_too_long: 'Цей текст задовгий для Instagram. Надішліть його частинами.',
  ig_reconnect: 'Цей обліковий запис треба підключити знову.',
  settings_nav_instagram: 'Instagram',
};

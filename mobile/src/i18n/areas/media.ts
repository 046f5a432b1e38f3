import type { Translation } from '../dictionary';

export const en = {
  media_position: ':at of :total',
  media_opening: 'Decrypting…',
  media_video: 'Video',
  media_previous: 'Previous',
  media_next: 'Next',
  media_unshown: 'This file cannot be shown here.',
  media_not_saved: 'The file was not saved. Try again.',
  media_too_many: 'At most :max are sent at once. The rest were left out.',
} as const;

export const uk: Translation<typeof en> = {
  media_position: ':at з :total',
  media_opening: 'Розшифрування…',
  media_video: 'Відео',
  media_previous: 'Попереднє',
  media_next: 'Наступне',
  media_unshown: 'Цей файл не можна показати тут.',
  media_not_saved: 'Файл не збережено. Спробуйте ще раз.',
  media_too_many: 'За раз надсилається не більше ніж :max. Решту пропущено.',
};

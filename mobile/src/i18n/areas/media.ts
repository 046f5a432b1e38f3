import type { Translation } from '../dictionary';

export const en = {
  media_position: ':at of :total',
  media_opening: 'Decrypting…',
  media_video: 'Video',
} as const;

export const uk: Translation<typeof en> = {
  media_position: ':at з :total',
  media_opening: 'Розшифрування…',
  media_video: 'Відео',
};

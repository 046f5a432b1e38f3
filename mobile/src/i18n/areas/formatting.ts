import type { Translation } from '../dictionary';

export const en = {
  format_bold: 'Bold',
  format_italic: 'Italic',
  format_strike: 'Strikethrough',
  format_code: 'Code',
  format_spoiler: 'Spoiler',
  spoiler_reveal: 'Hidden text: tap to show',
  mention_pick: 'Mention :name',
} as const;

export const uk: Translation<typeof en> = {
  format_bold: 'Жирний',
  format_italic: 'Курсив',
  format_strike: 'Закреслений',
  format_code: 'Код',
  format_spoiler: 'Прихований текст',
  spoiler_reveal: 'Прихований текст: торкніться, щоб показати',
  mention_pick: 'Згадати: :name',
};

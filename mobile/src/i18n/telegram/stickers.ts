import type { Translation } from '../dictionary';

export const en = {
  tg_stickers: 'Stickers',
  tg_stickers_recent: 'Recent',
  tg_stickers_favorites: 'Favourites',
  tg_stickers_gifs: 'GIFs',
  tg_stickers_search: 'Search stickers',
  tg_gifs_search: 'Search GIFs',
  tg_sticker_set_add: 'Add stickers',
  tg_sticker_set_remove: 'Remove stickers',
  tg_sticker_favorite: 'Add to favourites',
  tg_sticker_unfavorite: 'Remove from favourites',
  tg_sticker_set_count: ':count stickers',
  tg_dice_value: 'Result: :value',
  tg_stickers_not_allowed: 'Stickers and GIFs are not allowed in this chat.',
  tg_stickers_send_failed: 'Could not send. Try again.',
  tg_emoji_status: 'Emoji status',
} as const;

export const uk: Translation<typeof en> = {
  tg_stickers: 'Стікери',
  tg_stickers_recent: 'Нещодавні',
  tg_stickers_favorites: 'Улюблені',
  tg_stickers_gifs: 'GIF',
  tg_stickers_search: 'Пошук стікерів',
  tg_gifs_search: 'Пошук GIF',
  tg_sticker_set_add: 'Додати стікери',
  tg_sticker_set_remove: 'Видалити стікери',
  tg_sticker_favorite: 'Додати до улюблених',
  tg_sticker_unfavorite: 'Прибрати з улюблених',
  tg_sticker_set_count: 'Стікерів: :count',
  tg_dice_value: 'Результат: :value',
  tg_stickers_not_allowed: 'У цьому чаті не можна надсилати стікери та GIF.',
  tg_stickers_send_failed: 'Не вдалося надіслати. Спробуйте ще раз.',
  tg_emoji_status: 'Емодзі-статус',
};

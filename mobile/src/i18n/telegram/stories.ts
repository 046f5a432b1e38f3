import type { Translation } from '../dictionary';

export const en = {
  tg_stories: 'Stories',
  tg_story_post: 'Post a story',
  tg_story_pick: 'Choose a photo or video',
  tg_story_caption: 'Caption',
  tg_story_audience: 'Who can see it',
  tg_story_everyone: 'Everyone',
  tg_story_contacts: 'My contacts',
  tg_story_close_friends: 'Close friends',
  tg_story_publish: 'Post',
  tg_story_react: 'React',
  tg_story_delete: 'Delete the story',
  tg_story_yours: 'Your story',
  tg_story_unseen: 'new story',
  tg_story_expired: 'This story is no longer available.',
} as const;

export const uk: Translation<typeof en> = {
  tg_stories: 'Історії',
  tg_story_post: 'Опублікувати історію',
  tg_story_pick: 'Виберіть фото чи відео',
  tg_story_caption: 'Підпис',
  tg_story_audience: 'Хто може її бачити',
  tg_story_everyone: 'Усі',
  tg_story_contacts: 'Мої контакти',
  tg_story_close_friends: 'Близькі друзі',
  tg_story_publish: 'Опублікувати',
  tg_story_react: 'Додати реакцію',
  tg_story_delete: 'Видалити історію',
  tg_story_yours: 'Ваша історія',
  tg_story_unseen: 'нова історія',
  tg_story_expired: 'Ця історія вже недоступна.',
};

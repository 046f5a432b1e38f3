import type { Translation } from '../dictionary';

export const en = {
  ig_comments_title: 'Comments',
  ig_comments_posts: 'Your posts',
  ig_comments_empty: 'No comments yet.',
  ig_comments_reply: 'Reply',
  ig_comments_hide: 'Hide',
  ig_comments_unhide: 'Show again',
  ig_comments_delete: 'Delete',
  ig_comments_delete_confirm: 'Delete this comment on Instagram?',
  ig_comments_reply_privately: 'Reply in Direct',
  ig_comments_hidden: 'Hidden',
  ig_comments_placeholder: 'Write a reply…',
} as const;

export const uk: Translation<typeof en> = {
  ig_comments_title: 'Коментарі',
  ig_comments_posts: 'Ваші дописи',
  ig_comments_empty: 'Коментарів ще немає.',
  ig_comments_reply: 'Відповісти',
  ig_comments_hide: 'Приховати',
  ig_comments_unhide: 'Показати знову',
  ig_comments_delete: 'Видалити',
  ig_comments_delete_confirm: 'Видалити цей коментар в Instagram?',
  ig_comments_reply_privately: 'Відповісти в Direct',
  ig_comments_hidden: 'Приховано',
  ig_comments_placeholder: 'Напишіть відповідь…',
};

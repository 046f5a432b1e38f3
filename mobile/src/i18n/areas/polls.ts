import type { Translation } from '../dictionary';

export const en = {
  poll_new: 'Poll',
  poll_title: 'New poll',
  poll_question: 'Question',
  poll_option: 'Option :n',
  poll_add: 'Add an option',
  poll_remove: 'Remove this option',
  poll_multiple: 'Several answers',
  poll_multiple_hint: 'Several answers allowed',
  poll_send: 'Create the poll',
  poll_votes: 'Votes: :count',
  poll_ended: 'Poll closed',
  poll_close: 'Close the poll',
  poll_close_confirm: 'Close the poll? Nobody can vote after that.',
  error_poll_invalid: 'A poll needs a question and 2 to 10 different options.',
  error_poll_closed: 'This poll is closed.',
} as const;

export const uk: Translation<typeof en> = {
  poll_new: 'Опитування',
  poll_title: 'Нове опитування',
  poll_question: 'Питання',
  poll_option: 'Варіант :n',
  poll_add: 'Додати варіант',
  poll_remove: 'Прибрати цей варіант',
  poll_multiple: 'Кілька відповідей',
  poll_multiple_hint: 'Можна вибрати кілька відповідей',
  poll_send: 'Створити опитування',
  poll_votes: 'Голосів: :count',
  poll_ended: 'Опитування завершено',
  poll_close: 'Завершити опитування',
  poll_close_confirm: 'Завершити опитування? Після цього ніхто не зможе голосувати.',
  error_poll_invalid: 'В опитуванні мають бути питання і від 2 до 10 різних варіантів.',
  error_poll_closed: 'Це опитування завершено.',
};

/** Replies of the demo's colleagues, by language and kind of message. */
export const ANSWERS = {
  en: {
    greeting: ['Hello! 👋', 'Good to hear from you!', 'Hi! Just back with a coffee.'],
    thanks: ['Any time.', "You're welcome!", '😊'],
    question: [
      'Good question. Let me look and come back to you.',
      'I think so, but I would rather check first.',
      'Yes. Shall we talk it through later today?',
    ],
    picture: ['What a picture!', 'Oh, that is lovely.', 'Saved. Thank you!'],
    other: ['Got it, thank you.', 'Makes sense to me.', 'Noted. I will take care of it this afternoon.', 'Fine with me 👍'],
  },
  uk: {
    greeting: ['Привіт! 👋', 'Вітаю!', 'Привіт! Якраз із кавою.'],
    thanks: ['Завжди прошу.', 'Нема за що!', '😊'],
    question: ['Гарне питання. Подивлюся і напишу.', 'Мабуть, так, але краще перевірю.', 'Так. Обговоримо сьогодні пізніше?'],
    picture: ['Оце так світлина!', 'Яка краса.', 'Зберігаю. Дякую!'],
    other: ['Зрозуміло, дякую.', 'Як на мене, слушно.', 'Занотую і зроблю після обіду.', 'Згода 👍'],
  },
} as const;

/**
 * Taken from the English answers, so it includes `picture`, which `moodOf` never returns, since it
 * looks at text alone.
 */
type Mood = keyof (typeof ANSWERS)['en'];

/**
 * The first match wins. "Hello, are you there?" is a greeting despite its question mark, and
 * "Thanks, can you look?" is thanks. A greeting counts only at the start of the text, thanks
 * anywhere in it. Whatever matches nothing, even an empty text, is `other`.
 */
export const moodOf = (text: string): Mood =>
  /^(hi|hello|hey|good (morning|evening)|привіт|вітаю|добр\S+ (ранку|дня|ранок|день|вечір))/i.test(text)
    ? 'greeting'
    : /thank|дякую/i.test(text)
      ? 'thanks'
      : text.includes('?')
        ? 'question'
        : 'other';

import { afterEach, expect, test } from 'vitest';
import { getLanguage, setLocale, STRINGS, t } from './i18n';

afterEach(() => setLocale('en'));

test('both languages have the same texts and placeholders', () => {
  const placeholders = (texts: Record<string, string>) => Object.entries(texts).map(([key, text]) => [key, text.match(/\{\w+\}/g)]);
  expect(placeholders(STRINGS.uk)).toEqual(placeholders(STRINGS.en));
});

test('the system’s locale chooses the language', () => {
  const languages = ['uk-UA', 'UK', 'en-GB', 'de', ''].map((locale) => {
    setLocale(locale);
    return getLanguage();
  });
  expect(languages).toEqual(['uk', 'uk', 'en', 'en', 'en']);
});

test('placeholders are replaced by values', () => {
  expect(t('unread', { count: '99+' })).toBe('99+ unread');
  expect(t('openLinkDetail')).toBe('The link leads to . Open it only if you trust that site.');
  setLocale('uk');
  expect(t('unread', { count: 3 })).toBe('Непрочитаних: 3');
});

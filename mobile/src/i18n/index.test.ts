import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  countForm,
  errorText,
  isTextKey,
  locale,
  pickLocale,
  rememberLocale,
  restoreSavedLocale,
  setLocale,
  t,
  type TextKey,
} from './index';
import { currentLocale } from './locale';

beforeEach(() => setLocale('en'));
afterEach(() => vi.unstubAllGlobals());

test('a value that looks like a placeholder is not replaced', () => {
  expect(t('uploading', { name: '$& :percent.png', percent: 1.5 })).toBe('Uploading $& :percent.png… 1.5%');
  expect(t('replying_to' as TextKey, { n: 3, name: 'Ann' })).toBe('Reply: Ann');
  expect(t('replying_to' as TextKey, { n: 3 })).toBe('Reply: 3ame');
  expect(t('replying_to' as TextKey)).toBe('Reply: :name');
});

test('a literal key must exist and get its parameters', () => {
  // @ts-expect-error no such text
  expect(t('nowhere')).toBe('');
  // @ts-expect-error the name is missing
  expect(t('replying_to')).toBe('Reply: :name');
  // @ts-expect-error the parameter is misspelt
  expect(t('replying_to', { nam: 'Ann' })).toBe('Reply: Anne');
  expect(['error_network', 'error_', 'toString'].map(isTextKey)).toEqual([true, false, false]);
});

test('this computer is not called a phone', () => {
  expect(t('error_invalid_token')).toBe('This computer is no longer trusted. Sign in with your password.');
  setLocale('uk');
  expect(t('error_invalid_token')).toContain('Цей компʼютер');
});

test('plural forms follow the rules of the language', () => {
  const forms = (counts: number[]) => counts.map(countForm).join(' ');
  expect(forms([1, 0, 2, 11, 21])).toBe('one many many many many');
  setLocale('uk');
  expect(forms([1, 21, 101])).toBe('one one one');
  expect(forms([2, 3, 4, 22, 104])).toBe('few few few few few');
  expect(forms([0, 5, 11, 12, 13, 14, 111, 112])).toBe('many many many many many many many many');
});

test('every error has a text', () => {
  const telegram = (detail?: string, quiet = false) => ({ name: 'TdError', code: 400, detail, quiet });
  const limited = (retry_after: unknown) => ({ code: 'rate_limited', body: { retry_after } });
  const cases: [failure: unknown, text: string][] = [
    [{ code: 'network' }, t('error_network')],
    [{ code: 'file_too_large' }, 'The file is larger than 25 MB.'],
    ...[0, 1, 60].map((seconds): [unknown, string] => [limited(seconds), 'Too many attempts. Try again in 1 min.']),
    [limited(61), 'Too many attempts. Try again in 2 min.'],
    [limited('61'), 'Too many attempts. Try again later.'],
    [telegram('PHONE_CODE_INVALID'), t('tg_error_code_invalid')],
    [telegram('PHONE_CODE_EXPIRED'), t('tg_error_code_expired')],
    [telegram('PHONE_NUMBER_BANNED'), t('tg_error_phone_banned')],
    [telegram('FLOOD_WAIT_30'), t('tg_error_flood')],
    [telegram('Too Many Requests: retry after 9'), t('tg_error_flood')],
    [telegram(), t('tg_error_generic')],
    [telegram('', true), ''],
    ...[{ code: 'unheard_of' }, { code: 500 }, new Error('a secret'), undefined, null].map((failure): [unknown, string] => [
      failure,
      'Something went wrong. Try again.',
    ]),
  ];
  for (const [failure, text] of cases) expect(errorText(failure), JSON.stringify(failure)).toBe(text);
});

test('the app starts in the saved language, else in the first supported language of the system', () => {
  expect(pickLocale('en', ['uk'])).toBe('en');
  expect(pickLocale(null, ['de-DE', 'uk-UA', 'en'])).toBe('uk');
  expect(pickLocale(null, ['ukr', 'EN_us', 'uk'])).toBe('en');
  expect(pickLocale(null, [])).toBe('en');
});

test('the language is saved, and each change is reported once', async () => {
  const saved = new Map([['tsr.locale', 'de']]);
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => saved.get(key) ?? null,
    setItem: (key: string, value: string) => saved.set(key, value),
  });
  const told = vi.fn<() => void>();
  const stop = currentLocale.subscribe(told);
  await restoreSavedLocale();
  expect(locale()).toBe('en');
  rememberLocale('uk');
  rememberLocale('uk');
  setLocale('en');
  await restoreSavedLocale();
  expect([locale(), told.mock.calls.length]).toEqual(['uk', 3]);
  stop();
});

import { MAX_FILE_BYTES } from '../core/limits';
import { desktopEn, desktopUk } from './desktop';
import type { Dictionary, Placeholders } from './dictionary';
import { en, type TextKey } from './en';
import { locale } from './locale';
import { uk } from './uk';

export {
  initialSavedLocale,
  locale,
  parseLocale,
  pickLocale,
  readSavedLocale,
  rememberLocale,
  restoreSavedLocale,
  setLocale,
  writeSavedLocale,
} from './locale';
export type { Locale } from './locale';
export type { TextKey };

type Value = string | number;
type IsOneOf<Key, All = Key> = Key extends unknown ? ([All] extends [Key] ? false : true) : never;

/** The parameters of `t`. A literal key requires exactly its placeholders. A key that is one of several accepts any parameters. */
type Values<Key extends TextKey> =
  true extends IsOneOf<Key>
    ? [params?: Readonly<Record<string, Value>>]
    : [Placeholders<(typeof en)[Key]>] extends [never]
      ? []
      : [params: Readonly<Record<Placeholders<(typeof en)[Key]>, Value>>];

const dictionaries: Record<'en' | 'uk', readonly [desktop: Dictionary, all: Dictionary]> = { en: [desktopEn, en], uk: [desktopUk, uk] };

/** Returns the text of a key in the interface language, with its placeholders filled in. */
export function t<Key extends TextKey>(key: Key, ...[params]: Values<Key>): string {
  const [desktop, all] = dictionaries[locale()];
  const text = desktop[key] ?? all[key] ?? '';
  if (!params) return text;
  // Replace in one pass: a value that looks like a placeholder ("Ann :title") must stay as it is.
  const names = Object.keys(params).sort((a, b) => b.length - a.length);
  return text.replace(/:(\w+)/g, (placeholder, word: string) => {
    const name = names.find((known) => word.startsWith(known));
    return name === undefined ? placeholder : `${params[name as keyof typeof params]}${word.slice(name.length)}`;
  });
}

/** Whether this key exists. For keys that are built from what the site or Telegram sent. */
export const isTextKey = (key: string): key is TextKey => Object.hasOwn(en, key);

export type CountForm = 'one' | 'few' | 'many';

/** Returns the ending of a plural key for this number. */
export function countForm(count: number): CountForm {
  if (locale() === 'en') return count === 1 ? 'one' : 'many';
  const last = count % 10;
  const teens = count % 100 > 10 && count % 100 < 15;
  if (last === 1 && !teens) return 'one';
  return last > 1 && last < 5 && !teens ? 'few' : 'many';
}

/** Telegram's error codes, as contained in its error messages. */
const TELEGRAM_ERRORS: readonly (readonly [found: string, key: TextKey])[] = [
  ['PHONE_NUMBER_INVALID', 'tg_error_phone_invalid'],
  ['PHONE_NUMBER_BANNED', 'tg_error_phone_banned'],
  ['CODE_INVALID', 'tg_error_code_invalid'],
  ['CODE_EXPIRED', 'tg_error_code_expired'],
  ['MESSAGE_NOT_FORWARDED', 'tg_error_not_forwarded'],
  ['PASSWORD_HASH_INVALID', 'tg_error_password_invalid'],
  ['FLOOD_WAIT', 'tg_error_flood'],
  ['Too Many Requests', 'tg_error_flood'],
];

const field = (value: unknown, name: string): unknown =>
  typeof value === 'object' && value !== null ? (value as Record<string, unknown>)[name] : undefined;

/** Returns the text for an error; empty if the error must not be shown. */
export function errorText(failure: unknown): string {
  if (field(failure, 'name') === 'TdError') {
    if (field(failure, 'quiet') === true) return '';
    const detail = String(field(failure, 'detail'));
    return t(TELEGRAM_ERRORS.find(([found]) => detail.includes(found))?.[1] ?? 'tg_error_generic');
  }
  const code = field(failure, 'code');
  const wait = field(field(failure, 'body'), 'retry_after');
  if (code === 'rate_limited' && typeof wait === 'number') {
    return t('error_rate_limited_for', { minutes: Math.max(1, Math.ceil(wait / 60)) });
  }
  if (code === 'file_too_large') return t('error_file_too_large', { max: Math.floor(MAX_FILE_BYTES / 1_048_576) });
  const key = `error_${String(code)}`;
  return t(typeof code === 'string' && isTextKey(key) ? key : 'error_generic');
}

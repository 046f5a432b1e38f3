import type { Locale } from './bridge/bridge';
import { STRINGS } from './strings';

export { STRINGS };
export type ShellText = keyof (typeof STRINGS)['en'];

let language: Locale = 'en';

export const getLanguage = (): Locale => language;

/** Sets the language from the system's locale or from the page's language. */
export function setLocale(locale: string): void {
  language = locale.toLowerCase().startsWith('uk') ? 'uk' : 'en';
}

export function t(key: ShellText, values: Record<string, string | number> = {}): string {
  return STRINGS[language][key].replace(/\{(\w+)\}/g, (_, name: string) => String(values[name] ?? ''));
}

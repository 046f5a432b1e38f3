import { createObservable } from '../core/store';

export type Locale = 'en' | 'uk';

const SAVED = 'tsr.locale';

export const parseLocale = (value: unknown): Locale | null => (value === 'en' || value === 'uk' ? value : null);

/** The saved language, or null where the page has no storage or can't read it. */
export function initialSavedLocale(): Locale | null {
  try {
    return parseLocale(localStorage.getItem(SAVED));
  } catch {
    return null;
  }
}

export const readSavedLocale = async (): Promise<Locale | null> => initialSavedLocale();

export async function writeSavedLocale(next: Locale): Promise<void> {
  try {
    localStorage.setItem(SAVED, next);
  } catch {
    // The language then lasts until the app quits.
  }
}

/** The language to start with. `preferred` holds the system's language tags, most wanted first. */
export function pickLocale(saved: Locale | null, preferred: readonly string[]): Locale {
  if (saved) return saved;
  for (const tag of preferred) {
    const known = parseLocale(tag.toLowerCase().split(/[-_]/)[0]);
    if (known) return known;
  }
  return 'en';
}

/** The interface language for code that has to react to a change. Other code calls `locale`. */
export const currentLocale = createObservable<Locale>(pickLocale(initialSavedLocale(), globalThis.navigator?.languages ?? []));

export const locale = (): Locale => currentLocale.get();

export const setLocale = (next: Locale): void => currentLocale.set(next);

export function rememberLocale(next: Locale): void {
  setLocale(next);
  void writeSavedLocale(next);
}

export async function restoreSavedLocale(): Promise<void> {
  const saved = await readSavedLocale();
  if (saved) setLocale(saved);
}

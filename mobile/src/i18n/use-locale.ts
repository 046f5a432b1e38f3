import { useSyncExternalStore } from 'react';
import { currentLocale, type Locale } from './locale';

/** Returns the interface language, and renders the view again when it changes. */
export const useLocale = (): Locale => useSyncExternalStore(currentLocale.subscribe, currentLocale.get);

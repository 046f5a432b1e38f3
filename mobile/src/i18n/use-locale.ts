import { useSyncExternalStore } from 'react';
import { currentLocale, type Locale } from './locale';

/** Draws the view again when the interface language changes. */
export const useLocale = (): Locale => useSyncExternalStore(currentLocale.subscribe, currentLocale.get);

import { useSyncExternalStore } from 'react';

const watch = (listener: () => void) => {
  addEventListener('resize', listener);
  return () => removeEventListener('resize', listener);
};

/** The page's size in px, updated live. */
export const useWindowSize = (): { width: number; height: number } => ({
  width: useSyncExternalStore(watch, () => innerWidth),
  height: useSyncExternalStore(watch, () => innerHeight),
});

/** Whether the window is so narrow that buttons show only their icons, without labels. */
export const useNarrowWindow = (): boolean => useWindowSize().width < 640;

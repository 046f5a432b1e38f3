import { useSyncExternalStore } from 'react';

const watch = (listener: () => void) => {
  addEventListener('resize', listener);
  return () => removeEventListener('resize', listener);
};

/** The page's size in px, followed live. */
export const useWindowSize = (): { width: number; height: number } => ({
  width: useSyncExternalStore(watch, () => innerWidth),
  height: useSyncExternalStore(watch, () => innerHeight),
});

/** Whether the window has room for icons only where there would be words beside them. */
export const useNarrowWindow = (): boolean => useWindowSize().width < 640;

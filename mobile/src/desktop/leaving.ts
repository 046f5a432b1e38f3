import { listen } from '../core/listeners';

/** Hears a word of the shell, which arrives as a window message of the page's own origin. */
function heard(word: string): (listener: () => void) => () => void {
  const listeners = new Set<() => void>();
  const hear = ({ origin, data }: MessageEvent<{ tessarine?: unknown } | null>) => {
    if (origin === location.origin && data?.tessarine === word) for (const listener of listeners) listener();
  };
  if (typeof window !== 'undefined') window.addEventListener('message', hear);
  return (listener) => listen(listeners, listener);
}

/** Tells when the app is about to end. What the page posts at once still goes out. */
export const onLeaving = heard('leaving');

/** These two tell of Escape also in a frame, whose keys the page itself never hears: of the first, and of each that follows right after. */
export const onEscape = heard('escape');
export const onEscapeAgain = heard('escape-again');

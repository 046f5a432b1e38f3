import { listen } from '../core/listeners';

/** Listens for one message from the shell. It arrives as a window message with the page's own origin. */
function shellMessage(word: string): (listener: () => void) => () => void {
  const listeners = new Set<() => void>();
  const hear = ({ origin, data }: MessageEvent<{ tessarine?: unknown } | null>) => {
    if (origin === location.origin && data?.tessarine === word) for (const listener of listeners) listener();
  };
  if (typeof window !== 'undefined') window.addEventListener('message', hear);
  return (listener) => listen(listeners, listener);
}

/** The listener is called when the app is about to quit. Messages that it posts immediately are still sent. */
export const onBeforeQuit = shellMessage('leaving');

/**
 * The listener is called when Escape is pressed, even in a frame, whose key events the page doesn't get. `onEscapeAgain` is for each
 * further press without another key in between.
 */
export const onEscape = shellMessage('escape');
export const onEscapeAgain = shellMessage('escape-again');

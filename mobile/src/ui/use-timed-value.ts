import { useSyncExternalStore } from 'react';

const EVERY_MS = 5000;
const listeners = new Set<() => void>();
let timer: ReturnType<typeof setInterval> | undefined;

function watch(listener: () => void): () => void {
  listeners.add(listener);
  timer ??= setInterval(() => {
    for (const tell of listeners) tell();
  }, EVERY_MS);
  return () => {
    listeners.delete(listener);
    if (listeners.size > 0) return;
    clearInterval(timer);
    timer = undefined;
  };
}

/**
 * A value that depends on the time: "14:05" is another text after midnight, and a mute ends by itself. Renders the view again when the
 * value changes. It polls, since a timer for the exact moment would be late after the computer has slept.
 */
export const useTimedValue = <T extends string | number | boolean | null>(read: () => T): T => useSyncExternalStore(watch, read);

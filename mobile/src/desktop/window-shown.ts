import { createStore, type Store } from '../core/store';

/** Whether the window is shown and not minimised, as the shell tells it; false until told. The page's own visibility doesn't know. */
export const windowShown: Store<boolean> = createStore(false);

/** The shell's word arrives as a window message of the page's own origin. */
export function hearWindowShown({ origin, data }: { origin: string; data: unknown }): void {
  if (origin !== location.origin || typeof data !== 'object' || data === null) return;
  const { tessarine, shown } = data as { tessarine?: unknown; shown?: unknown };
  if (tessarine === 'window-shown' && typeof shown === 'boolean') windowShown.set(shown);
}

if (typeof window !== 'undefined') window.addEventListener('message', hearWindowShown);

import { createStore } from '../core/store';
import { navigationRef } from './navigation-ref';
import { handsMoved } from './pointer';

export { opensChat } from './pointer';

/** What covers the whole pane, such as the settings. The frame tells. */
export const coverShown = createStore<unknown>(null);

const sights = () => [navigationRef.getCurrentRoute()?.key, coverShown.get(), handsMoved()];
let presses = 0;

/**
 * Called at a press whose work takes time, tells later whether the user is still there: nothing else was opened or written since,
 * and nothing else pressed that opens something. Only then may that work open, close or focus anything. Otherwise the rest of a
 * sentence, or of a password, would go to somebody else.
 */
export function watchUser(): () => boolean {
  const press = ++presses;
  const before = sights();
  return () => press === presses && sights().every((sight, at) => sight === before[at]);
}

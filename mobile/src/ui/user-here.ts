import { createStore } from '../core/store';
import { navigationRef } from './navigation-ref';
import { userInputCount } from './pointer';

export { whileOpeningChat } from './pointer';

/** The route of the settings while they cover the whole pane, otherwise null. Set by the window's frame. */
export const coverShown = createStore<unknown>(null);

const sights = () => [navigationRef.getCurrentRoute()?.key, coverShown.get(), userInputCount()];
let presses = 0;

/**
 * Call it when the user presses something that takes time. The returned function tells later whether the user is still there: they have
 * opened or typed nothing since, and pressed nothing else that opens something. Only then may the work open, close or focus anything.
 * Otherwise the rest of a typed sentence, or of a password, would go to somebody else.
 */
export function watchUser(): () => boolean {
  const press = ++presses;
  const before = sights();
  return () => press === presses && sights().every((sight, at) => sight === before[at]);
}

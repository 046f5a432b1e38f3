import { navigationRef } from '../ui/navigation-ref';
import { pressedByKey } from '../ui/pointer';

/** Tells later whether the user has left the screen, or locked the app. */
export function watchScreen(): () => boolean {
  const route = navigationRef.getCurrentRoute()?.key;
  return () => navigationRef.getCurrentRoute()?.key !== route;
}

/** Tells later whether the user has gone on meanwhile: a chat that opened under their hands would get what they write. */
export function watchUser(): () => boolean {
  const hasLeft = watchScreen();
  const byKey = pressedByKey();
  return () => hasLeft() || (!byKey && pressedByKey());
}

import { type Action, type RouteTarget, StackRef } from './stack-ref';

/**
 * The pane's stack, which can be locked. Clicks, shortcuts and notifications all navigate it from outside its screens, so a screen can't
 * block them itself.
 */
class PaneRef extends StackRef {
  #holds = 0;

  /** Blocks navigation until the returned function is called. Requests in between are dropped, not delayed. */
  hold(): () => void {
    this.#holds++;
    return () => void this.#holds--;
  }

  override reset(routes: readonly RouteTarget[]) {
    if (this.#holds === 0) super.reset(routes);
  }

  override dispatch(action: Action, from?: string) {
    if (this.#holds === 0) super.dispatch(action, from);
  }
}

/** The pane's stack, for all code outside a screen that navigates or reads the current route. */
export const navigationRef = new PaneRef();

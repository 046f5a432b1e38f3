import { type Action, type RouteTarget, StackRef } from './stack-ref';

/** Clicks, keys and notices all move the pane from outside its screens, so only the stack itself can hold one in place. */
class PaneRef extends StackRef {
  #holds = 0;

  /** Keeps the pane as it is until the result is called. What is asked of it meanwhile is dropped, not put off. */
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

/** The pane's stack, for everything that navigates or reads the current route outside a screen. */
export const navigationRef = new PaneRef();

import { yieldToEventLoop } from '../../crypto/sodium';

/** How long the page may stand still for one piece of work. */
const SLICE_MS = 5;

/** To be awaited after each step of a long loop: lets the window draw and answer now and then. */
export function pacer(): () => Promise<void> | undefined {
  let since = performance.now();
  return () => {
    if (performance.now() - since < SLICE_MS) return undefined;
    return yieldToEventLoop().then(() => void (since = performance.now()));
  };
}

import { yieldToEventLoop } from '../../crypto/sodium';

/** How long a loop may block the page before it pauses. */
const SLICE_MS = 5;

/** Returns a function to await after each step of a long loop. It pauses now and then, so that the page can render and handle input. */
export function pacer(): () => Promise<void> | undefined {
  let since = performance.now();
  return () => {
    if (performance.now() - since < SLICE_MS) return undefined;
    return yieldToEventLoop().then(() => void (since = performance.now()));
  };
}

import { pressedByKey } from '../pointer';

let panel: (() => HTMLElement | null) | null = null;

/** The panel names the element that takes the keyboard. */
export function registerPanel(heading: () => HTMLElement | null): () => void {
  panel = heading;
  return () => void (panel = null);
}

/** Opened by a key, the panel gets the keyboard: it stands far behind the button in the page. */
export function focusPanelAfterKey(): void {
  // It is drawn with the next task.
  if (pressedByKey()) setTimeout(() => panel?.()?.focus({ preventScroll: true }), 0);
}

import { pressedByKey, TEXT_FIELD } from '../pointer';

let panel: (() => HTMLElement | null) | null = null;

/** Sets how to find the panel's element that gets the focus. Returns a function that undoes this. */
export function registerPanel(heading: () => HTMLElement | null): () => void {
  panel = heading;
  return () => void (panel = null);
}

/** Focuses a panel that was opened by a key: in the tab order it is far behind its button. */
export function focusPanelAfterKey(): void {
  if (!pressedByKey()) return;
  // Wait for the next task: the panel is rendered before it.
  setTimeout(() => {
    // A text field keeps the focus: the panel's own search field, or the composer in which the user is typing.
    const heading = panel?.();
    if (heading && !document.activeElement?.matches(TEXT_FIELD)) heading.focus({ preventScroll: true });
  }, 0);
}

/** Takes the focus from the sidebar when a key there has opened a screen: the screen takes it only if no other element has it. */
export function leaveSidebarAfterKey(): void {
  if (!pressedByKey()) return;
  const focused = document.activeElement;
  if (focused instanceof HTMLElement && !focused.matches(TEXT_FIELD) && !focused.closest('[data-route]')) focused.blur();
}

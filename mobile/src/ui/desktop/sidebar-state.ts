import { createStore } from '../../core/store';
import type { SourceKey } from './shell-store';

/** The sources in the order of the sidebar's buttons, for choosing one by its number. */
export const sourceOrder = createStore<readonly SourceKey[]>(['all', 'tsn']);

/** Whether a narrow window shows the full sidebar over its rail. */
export const railExpanded = createStore(false);

let focusField: (() => void) | null = null;

/** The search field that came last is the one the keyboard reaches. */
export function registerSearchField(focus: () => void): () => void {
  focusField = focus;
  return () => {
    if (focusField === focus) focusField = null;
  };
}

export function focusSearchField(): void {
  railExpanded.set(true);
  // In a narrow window the field appears with the next drawing. A timer would come after the letters of a fast typist.
  queueMicrotask(() => focusField?.());
}

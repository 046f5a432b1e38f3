import { createStore } from '../../core/store';
import type { SourceKey } from './shell-store';

/** The sources in the order of the sidebar's buttons, for the shortcuts that select one by its number. */
export const sourceOrder = createStore<readonly SourceKey[]>(['all', 'tsn']);

/** Whether a narrow window shows the full sidebar over its rail. */
export const railExpanded = createStore(false);

let focusField: (() => void) | null = null;

/** Registers the search field that the shortcut focuses. The one that was registered last wins. */
export function registerSearchField(focus: () => void): () => void {
  focusField = focus;
  return () => {
    if (focusField === focus) focusField = null;
  };
}

export function focusSearchField(): void {
  railExpanded.set(true);
  // In a narrow window the field is rendered first. A timeout would be too late: the first letters would be lost.
  queueMicrotask(() => focusField?.());
}

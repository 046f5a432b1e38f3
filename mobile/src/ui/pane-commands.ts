import { createStore } from '../core/store';

/** Whether the open chat's info is shown. The frame tells it to the chat's own bar. */
export const infoShown = createStore(false);

type PaneCommand = 'searchInChat';
const listeners = new Set<(command: PaneCommand) => void>();

/** How the frame speaks to the open chat's screen. */
export const paneCommands = {
  emit(command: PaneCommand): void {
    for (const listener of listeners) listener(command);
  },
  on(listener: (command: PaneCommand) => void): () => void {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  },
};

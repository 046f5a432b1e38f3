import { listen, type Listeners, tell } from '../core/listeners';
import { createStore } from '../core/store';

/** Whether the open chat's info is shown. The frame tells it to the chat's own bar. */
export const infoShown = createStore(false);

type PaneCommand = 'searchInChat';
const listeners: Listeners<PaneCommand> = new Set();

/** How the frame speaks to the open chat's screen. */
export const paneCommands = {
  emit: (command: PaneCommand): void => tell(listeners, command),
  on: (listener: (command: PaneCommand) => void): (() => void) => listen(listeners, listener),
};

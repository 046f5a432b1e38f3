import { listen, type Listeners, tell } from '../core/listeners';
import { createStore } from '../core/store';

/** Whether the open chat's info is shown. Set by the window's frame, read by the chat's header. */
export const infoShown = createStore(false);

type PaneCommand = 'searchInChat';
const listeners: Listeners<PaneCommand> = new Set();

/** Commands from the window's frame to the screen of the open chat. */
export const paneCommands = {
  emit: (command: PaneCommand): void => tell(listeners, command),
  on: (listener: (command: PaneCommand) => void): (() => void) => listen(listeners, listener),
};

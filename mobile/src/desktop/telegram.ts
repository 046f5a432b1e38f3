import { bridge } from './bridge';

/** The listener is called when the process that runs the Telegram library has ended unexpectedly. */
export const onTransportLost = (listener: () => void): (() => void) => bridge().telegram.onLost(listener);

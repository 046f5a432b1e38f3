import { bridge } from './bridge';

/** Hears that the process which runs the Telegram library has ended unasked. */
export const onTransportLost = (listener: () => void): (() => void) => bridge().telegram.onLost(listener);

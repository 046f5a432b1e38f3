/** Without a touch for this long the user's key is forgotten. */
export const KEY_IDLE_MS = 30 * 60 * 1000;
export const MAX_FILE_BYTES = 25 * 1024 * 1024;
/** How often the page asks while no realtime connection stands. */
export const POLL_MS = 5000;

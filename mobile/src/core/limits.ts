/** The user's key is deleted from memory after this long without activity. */
export const KEY_IDLE_MS = 30 * 60 * 1000;
export const MAX_FILE_BYTES = 25 * 1024 * 1024;
/** The polling interval while there is no realtime connection. */
export const POLL_MS = 5000;

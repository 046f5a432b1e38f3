import type { Seconds } from '../site/state';
import type { InstagramState } from './state';

/** The notification that the site gets for each change. It has no content: the page reads that from Instagram. */
export interface Change {
  account: string;
  kind: 'message' | 'reaction' | 'seen' | 'comment' | 'unlinked';
  peer: string | null;
  id: string | null;
}

/** The state and functions that all parts of the simulated Instagram use. */
export interface World {
  state: InstagramState;
  /** Counts changes, so that the state is saved only if it has changed. */
  changes: number;
  readonly settings: Settings;
  now(): Seconds;
  /** Notifies the site. Call it once the change is complete, because the page reads the change at once. */
  announce(change: Change): void;
  /** Fetches a public URL, as Instagram does with pictures that it is to publish. */
  fetch(url: string): Promise<{ type: string; bytes: Uint8Array }>;
}

export interface Settings {
  /** How often the status of a new container is read as IN_PROGRESS before it is FINISHED. */
  processing: number;
  /** The error of the next container; null if it succeeds. */
  refuse: string | null;
  /** How many requests for an account's conversations are allowed per second. */
  requestsPerSecond: number;
}

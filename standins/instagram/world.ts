import type { Seconds } from '../site/state';
import type { InstagramState } from './state';

/** What the site hears of every change; the page asks Instagram for the rest. */
export interface Change {
  account: string;
  kind: 'message' | 'reaction' | 'seen' | 'comment' | 'unlinked';
  peer: string | null;
  id: string | null;
}

/** What every part of the stand-in works with. */
export interface World {
  state: InstagramState;
  /** Rises with every change, so that a copy of the state knows when it is old. */
  changes: number;
  readonly settings: Settings;
  now(): Seconds;
  /** To be called once the change is complete: the page asks at once. */
  announce(change: Change): void;
  /** Fetches a public address, as Instagram does with the pictures it is to take. */
  fetch(url: string): Promise<{ type: string; bytes: Uint8Array }>;
}

export interface Settings {
  /** Reads of a container's status before it is finished. */
  processing: number;
  /** Why the next containers can't become posts. */
  refuse: string | null;
  /** The most requests for one account's conversations that are answered within a second. */
  requestsPerSecond: number;
}

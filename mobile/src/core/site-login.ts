import type { ApiClient } from './api-client';
import { ApiFailure } from './api-failure';
import { oneAfterAnother } from './in-turn';

/** Remembers, even after a restart, that the site still has to be told of a sign-out. */
export interface LogoutMark {
  get(): boolean;
  set(owed: boolean): void;
}

const KEY = 'tsr.logout-owed';

/** How long a sign-out waits for the site. On a dead connection the user's chats would otherwise stay open for minutes. */
export const LOGOUT_WAIT_MS = 2000;

/** Keeps the mark in `localStorage`. If that fails, the sign-out must still go on: the mark then lasts until the app quits. */
export function savedLogoutMark(): LogoutMark {
  let owed = false;
  try {
    owed = localStorage.getItem(KEY) !== null;
  } catch {
    // If the storage can't be read, no mark could be saved either.
  }
  return {
    get: () => owed,
    set(next) {
      owed = next;
      try {
        if (owed) localStorage.setItem(KEY, '1');
        else localStorage.removeItem(KEY);
      } catch {
        // Kept in memory.
      }
    },
  };
}

/** Sign-ins and sign-outs reach the site one after another, so that a late logout never ends a newer login. */
export class SiteLogin {
  readonly #api: ApiClient;
  readonly #mark: LogoutMark;
  readonly inTurn = oneAfterAnother();

  constructor(api: ApiClient, mark: LogoutMark) {
    this.#api = api;
    this.#mark = mark;
  }

  /** Sends the pending logout, if there is one. Call it within `inTurn`. */
  async settle(): Promise<void> {
    if (!this.#mark.get()) return;
    try {
      await this.#api.post('/api/auth/logout', {}, { auth: true });
    } catch (failure) {
      // A 401 means that nobody is signed in any more. After any other failure the login may still be valid.
      if (!(failure instanceof ApiFailure) || failure.status !== 401) throw failure;
    }
    this.#mark.set(false);
    this.#api.setCsrf(null);
  }

  /**
   * Sends the pending logout before a new sign-in. If the site refuses it, the sign-in goes on, as the new login replaces the old one
   * there. The logout stays pending until `replaced`. Call it within `inTurn`.
   */
  async settleOldLogin(): Promise<void> {
    await this.settle().catch((failure: unknown) => {
      if (!(failure instanceof ApiFailure) || failure.status === 0) throw failure;
    });
  }

  /** A new login has replaced the old one: the old login's pending logout would now end the new one. */
  replaced(): void {
    this.#mark.set(false);
  }

  /** Logs out within `inTurn`. Resolves after the site's answer, or after `LOGOUT_WAIT_MS` at most. */
  leave(): Promise<void> {
    return new Promise((resolve) => {
      const late = setTimeout(resolve, LOGOUT_WAIT_MS);
      void this.inTurn(() => this.logOut()).then(() => {
        clearTimeout(late);
        resolve();
      });
    });
  }

  /** Logs out now. If the site can't be reached, the logout stays pending for `settle`. Call it within `inTurn`. */
  async logOut(): Promise<void> {
    this.#mark.set(true);
    await this.settle().catch(() => {});
    this.#api.setCsrf(null);
  }
}

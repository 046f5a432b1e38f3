import type { ApiClient } from './api-client';
import { ApiFailure } from './api-failure';
import { oneAfterAnother } from './in-turn';

/** Remembers, also over a restart, that the site has not heard of a sign-out yet. */
export interface LogoutMark {
  get(): boolean;
  set(owed: boolean): void;
}

const KEY = 'tsr.logout-owed';

/** How long a sign-out waits for the site: on a dead line the user's chats would stay open for minutes. */
export const LOGOUT_WAIT_MS = 2000;

/** A storage that fails must not stop a sign-out: then the mark holds for this run. */
export function savedLogoutMark(): LogoutMark {
  let owed = false;
  try {
    owed = localStorage.getItem(KEY) !== null;
  } catch {
    // Nothing could be saved there either.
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

  /** Sends the logout that the site still has to hear. Call it in turn. */
  async settle(): Promise<void> {
    if (!this.#mark.get()) return;
    try {
      await this.#api.post('/api/auth/logout', {}, { auth: true });
    } catch (failure) {
      // "Nobody is signed in" is as good as done; any other answer leaves the login alive.
      if (!(failure instanceof ApiFailure) || failure.status !== 401) throw failure;
    }
    this.#mark.set(false);
    this.#api.setCsrf(null);
  }

  /**
   * Makes way for a sign-in. One takes the old login's place at the site, so a logout that the site refuses stands in nobody's
   * way; it stays owed until `replaced`. Call it in turn.
   */
  async settleOldLogin(): Promise<void> {
    await this.settle().catch((failure: unknown) => {
      if (!(failure instanceof ApiFailure) || failure.status === 0) throw failure;
    });
  }

  /** A new login stands: the logout still owed to the old one would end it. */
  replaced(): void {
    this.#mark.set(false);
  }

  /** Logs out in turn. Ends with the site's answer, or without it when that takes long. */
  leave(): Promise<void> {
    return new Promise((resolve) => {
      const late = setTimeout(resolve, LOGOUT_WAIT_MS);
      void this.inTurn(() => this.logOut()).then(() => {
        clearTimeout(late);
        resolve();
      });
    });
  }

  /** Logs out now, or as soon as the site can be reached again. Call it in turn. */
  async logOut(): Promise<void> {
    this.#mark.set(true);
    await this.settle().catch(() => {});
    this.#api.setCsrf(null);
  }
}

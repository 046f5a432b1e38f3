import {
  forgetUnlockedKey,
  loadUnlockedKey,
  memoryKeyStore,
  prepareDerivation,
  setKeyStore,
  storeUnlockedKey,
  touchUnlockedKey,
  type UnlockedKey,
} from '../crypto';
import { KEY_IDLE_MS } from './limits';
import { listen } from './listeners';
import { initialState, type SessionState, type SessionUser } from './session-state';
import { createStore, type Store } from './store';

/** The lock and sign-out counters at the start of an operation. They show whether either happened since. */
export interface SessionSnapshot {
  locks: number;
  ends: number;
}

/** Runs every hook. A failing hook must stop neither the others nor the change of phase. */
function runAll<Args extends unknown[]>(hooks: Set<(...args: Args) => void>, ...args: Args): void {
  for (const hook of hooks) {
    try {
      hook(...args);
    } catch (failure) {
      console.error('A session hook failed:', failure);
    }
  }
}

/** Holds the session's state and the user's key, which a lock or a sign-out deletes. */
export class SessionLock {
  readonly state: Store<SessionState> = createStore(initialState);
  /** The password typed at sign-in. It opens the key, and counts as the current password if the site demands a new one. */
  protected password: string | null = null;
  readonly #signOutHooks = new Set<() => Promise<unknown>>();
  readonly #lockHooks = new Set<() => void>();
  readonly #resetHooks = new Set<(isLost: boolean) => void>();
  readonly #signedInHooks = new Set<(user: SessionUser, mark: string | null) => void>();
  // Compared after every await: a late operation must not undo a lock, a sign-out or a cancel.
  #locks = 0;
  #ends = 0;

  constructor() {
    setKeyStore(memoryKeyStore(), { idleMs: KEY_IDLE_MS });
  }

  user(): SessionUser | null {
    return this.state.get().user;
  }

  /** Returns a copy of the key, which the caller overwrites with zeros when done. Null if no key is open. */
  unlockedKey(): UnlockedKey | null {
    const user = this.user();
    return user && loadUnlockedKey(user.id);
  }

  /** The hook is called when the key has been deleted. It must clear everything that the key decrypted. */
  onLock(hook: () => void): () => void {
    return listen(this.#lockHooks, hook);
  }

  /** The hook is called when a session ends, while the state still has its user. `isLost`: the site ended the session, not the user. */
  onReset(hook: (isLost: boolean) => void): () => void {
    return listen(this.#resetHooks, hook);
  }

  /** The user's own sign-out waits for these hooks before it tells the site. */
  onBeforeSignOut(hook: () => Promise<unknown>): () => void {
    return listen(this.#signOutHooks, hook);
  }

  /** The hook is called at each new sign-in. `mark` is the user's mark for this computer, see `owner-marks.ts`. */
  onSignedIn(hook: (user: SessionUser, mark: string | null) => void): () => void {
    return listen(this.#signedInHooks, hook);
  }

  /** Call it on user input: the key's idle time starts again. */
  touch(): void {
    this.lockIfExpired();
    if (this.hasKey()) touchUnlockedKey();
    // The user is starting to type the password: start the key derivation's worker early.
    else if (this.state.get().phase === 'locked') prepareDerivation();
  }

  lockIfExpired(): void {
    if (this.state.get().phase !== 'ready' || this.hasKey()) return;
    this.#locks++;
    this.update({ phase: 'locked' });
    runAll(this.#lockHooks);
  }

  lockNow(): void {
    this.#locks++;
    forgetUnlockedKey();
    // The site may have demanded a new password while the app was in use: decrypted content is still in memory.
    if (this.state.get().phase === 'password_change') runAll(this.#lockHooks);
    this.lockIfExpired();
  }

  protected update(changed: Partial<SessionState>): void {
    this.state.set((old) => ({ ...old, ...changed }));
  }

  protected begin(): SessionSnapshot {
    return { locks: this.#locks, ends: this.#ends };
  }

  /** Whether a sign-out or a cancel happened since. The operation must then change nothing more. */
  protected ended(since: SessionSnapshot): boolean {
    return this.#ends !== since.ends;
  }

  /** Invalidates all running operations. */
  protected end(): void {
    this.#locks++;
    this.#ends++;
    this.password = null;
  }

  protected hasKey(): boolean {
    const key = this.unlockedKey();
    key?.secretKey.fill(0);
    return key !== null;
  }

  /** Stores the key, unless a lock happened meanwhile. The given copy is overwritten in either case. */
  protected keep(key: UnlockedKey, since: SessionSnapshot): void {
    if (this.#locks === since.locks) storeUnlockedKey(key);
    key.secretKey.fill(0);
  }

  protected async beforeSignOut(): Promise<void> {
    for (const hook of Array.from(this.#signOutHooks)) {
      try {
        await hook();
      } catch {
        // A failing hook must not stop the sign-out.
      }
    }
  }

  protected announceSignIn(user: SessionUser, mark: unknown): void {
    runAll(this.#signedInHooks, user, typeof mark === 'string' ? mark : null);
  }

  /** Ends the session in the page. The site isn't told. */
  protected drop(idle: boolean): void {
    this.end();
    forgetUnlockedKey();
    runAll(this.#resetHooks, idle);
    this.update({ phase: 'signed_out', user: null, idle, recoveryCodes: [], passwordKnown: false, notice: null });
  }
}

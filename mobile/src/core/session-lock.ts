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

/** What an operation found when it began. */
export interface SessionSnapshot {
  locks: number;
  ends: number;
}

/** Runs every hook: one that fails must keep neither the others nor the next phase from happening. */
function runAll<Args extends unknown[]>(hooks: Set<(...args: Args) => void>, ...args: Args): void {
  for (const hook of hooks) {
    try {
      hook(...args);
    } catch (failure) {
      console.error('A session hook failed:', failure);
    }
  }
}

/** The session's state and the user's key that comes and goes with it. */
export class SessionLock {
  readonly state: Store<SessionState> = createStore(initialState);
  /** Typed at sign-in: opens the key, or stands in for the current password in a demanded change. */
  protected password: string | null = null;
  readonly #signOutHooks = new Set<() => Promise<unknown>>();
  readonly #lockHooks = new Set<() => void>();
  readonly #resetHooks = new Set<(isLost: boolean) => void>();
  readonly #signedInHooks = new Set<(user: SessionUser, mark: string | null) => void>();
  // Compared after every wait: a lock, a sign-out or a cancel that came meanwhile wins over a late operation.
  #locks = 0;
  #ends = 0;

  constructor() {
    setKeyStore(memoryKeyStore(), { idleMs: KEY_IDLE_MS });
  }

  user(): SessionUser | null {
    return this.state.get().user;
  }

  /** A copy that the caller overwrites with zeros when done; null once the key is gone. */
  unlockedKey(): UnlockedKey | null {
    const user = this.user();
    return user && loadUnlockedKey(user.id);
  }

  /** Hears that the key is gone: whatever it opened has to go too. */
  onLock(hook: () => void): () => void {
    return listen(this.#lockHooks, hook);
  }

  /** Hears the end of the signed-in state, while the state still shows it, and whether the site has ended it and not the user. */
  onReset(hook: (isLost: boolean) => void): () => void {
    return listen(this.#resetHooks, hook);
  }

  /** Is waited for before the site hears of the user's own sign-out. */
  onBeforeSignOut(hook: () => Promise<unknown>): () => void {
    return listen(this.#signOutHooks, hook);
  }

  /** Hears each new sign-in, with this device's mark for the user. */
  onSignedIn(hook: (user: SessionUser, mark: string | null) => void): () => void {
    return listen(this.#signedInHooks, hook);
  }

  /** The user did something: the key stays for another while. */
  touch(): void {
    this.lockIfExpired();
    if (this.hasKey()) touchUnlockedKey();
    // Somebody begins to type the password: by the time it is there, so is what opens the key with it.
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
    // The site may have demanded a new password in the middle of work: what was opened until then is still there.
    if (this.state.get().phase === 'password_change') runAll(this.#lockHooks);
    this.lockIfExpired();
  }

  protected update(changed: Partial<SessionState>): void {
    this.state.set((old) => ({ ...old, ...changed }));
  }

  protected begin(): SessionSnapshot {
    return { locks: this.#locks, ends: this.#ends };
  }

  /** Whether the user has left since: then the operation changes nothing more. */
  protected ended(since: SessionSnapshot): boolean {
    return this.#ends !== since.ends;
  }

  /** Makes every operation under way a late one. */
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

  /** Stores the key unless a lock came meanwhile; the given copy is overwritten either way. */
  protected keep(key: UnlockedKey, since: SessionSnapshot): void {
    if (this.#locks === since.locks) storeUnlockedKey(key);
    key.secretKey.fill(0);
  }

  protected async beforeSignOut(): Promise<void> {
    for (const hook of Array.from(this.#signOutHooks)) {
      try {
        await hook();
      } catch {
        // Nothing stops a sign-out.
      }
    }
  }

  protected announceSignIn(user: SessionUser, mark: unknown): void {
    runAll(this.#signedInHooks, user, typeof mark === 'string' ? mark : null);
  }

  /** Ends the signed-in state on this side. */
  protected drop(idle: boolean): void {
    this.end();
    forgetUnlockedKey();
    runAll(this.#resetHooks, idle);
    this.update({ phase: 'signed_out', user: null, idle, recoveryCodes: [], passwordKnown: false, notice: null });
  }
}

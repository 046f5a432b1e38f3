import {
  b64Decode,
  b64Encode,
  ensureUserKey,
  prepareDerivation,
  rewrapForPasswordChange,
  sodiumReady,
  unwrapUserKey,
  WrongKeyPassword,
  type UnlockedKey,
  type UserKeyRecord,
} from '../crypto';
import { rememberLocale, restoreSavedLocale, type Locale } from '../i18n';
import type { ApiClient, SignedOutReason } from './api-client';
import { ApiFailure } from './api-failure';
import type { BiometricRecord, BiometricStore } from './biometric-store';
import { withJitter } from './poller';
import { SessionEntry } from './session-entry';
import type { SessionSnapshot } from './session-lock';
import type { CodeMode, SessionUser } from './session-state';
import { savedLogoutMark, type LogoutMark } from './site-login';

export type * from './session-state';

export interface KeyService {
  ensureUserKey: typeof ensureUserKey;
  rewrapForPasswordChange: typeof rewrapForPasswordChange;
  unwrapUserKey: typeof unwrapUserKey;
}

const AUTH = { auth: true };

/** Attempts to read or create the user's key. A new user without a key can't unlock the app and has to sign in again. */
const KEY_TRIES = 3;
const KEY_PAUSE_MS = 1000;

const signedOut = () => new ApiFailure(401, 'unauthenticated');

/** Turns a `WrongKeyPassword` into an `ApiFailure` with a code that the screens can explain. */
const refusedAs = (code: string) => (failure: unknown) => {
  throw failure instanceof WrongKeyPassword ? new ApiFailure(403, code) : failure;
};

/** The user's session: sign-in, unlock and sign-out. Its phase decides which screen is shown. */
export class Session extends SessionEntry {
  readonly #keys: KeyService;
  #starting: Promise<void> | null = null;
  /** The running sign-out. */
  #leaving: Promise<void> | null = null;
  /** The user whose password change got no answer from the site: it may have succeeded. */
  #unanswered: number | null = null;

  constructor(
    api: ApiClient,
    keys: KeyService = { ensureUserKey, rewrapForPasswordChange, unwrapUserKey },
    biometric: BiometricStore | null = null,
    logoutMark: LogoutMark = savedLogoutMark(),
  ) {
    super(api, biometric, logoutMark);
    this.#keys = keys;
    api.onSignedOut((reason) => this.#lost(reason));
    this.onReset(() => api.changeLogin());
  }

  /**
   * Asks the site for the session's state, at the start and at each retry. Only one runs at a time: a late "signed out" would undo a
   * sign-in.
   */
  start(): Promise<void> {
    return (this.#starting ??= this.#start().finally(() => (this.#starting = null)));
  }

  async #start(): Promise<void> {
    const since = this.begin();
    this.update({ phase: 'starting', notice: null });
    try {
      if (!this.user()) await restoreSavedLocale();
      await Promise.all([this.refreshBiometric(), this.api.refreshCsrf()]);
      await this.site.inTurn(() => this.site.settle());
      const { state } = await this.api.get<{ state: string }>('/api/auth/state', AUTH);
      const signedIn = state === 'signed_in' || state === 'password_expired';
      const user = signedIn ? (await this.api.get<{ user: SessionUser }>('/api/me', AUTH)).user : null;
      if (this.ended(since)) return;
      if (!user) return this.update({ phase: 'signed_out', user });
      this.applyLocale(user);
      this.update({ user, idle: false, passwordKnown: false });
      if (state === 'password_expired') this.update({ phase: 'password_change' });
      else await this.continueAfterUnlock(false, since);
    } catch (failure) {
      if (this.ended(since)) return;
      this.update({ phase: failure instanceof ApiFailure && failure.status === 0 ? 'offline' : 'signed_out', user: null });
    }
  }

  async signIn(login: string, password: string): Promise<void> {
    const since = this.begin();
    const { next } = await this.site.inTurn(async () => {
      await this.site.settleOldLogin();
      const answer = await this.api.post<{ next: string }>('/api/auth/login', { login, password }, AUTH);
      this.site.replaced();
      return answer;
    });
    if (this.ended(since)) return;
    this.password = password;
    // Accept only steps for which no user is signed in yet: no answer of the site may open the app without a user.
    const step = (['two_factor', 'two_factor_setup'] as const).find((known) => known === next);
    this.update({ phase: step ?? 'signed_out', idle: false });
  }

  /** Returns the secret for the authenticator app, and the same as an `otpauth:` address. */
  setupSecret(): Promise<{ secret: string; uri: string }> {
    return this.api.get('/api/auth/2fa/setup', AUTH);
  }

  async submitCode(code: string, mode: CodeMode): Promise<void> {
    const since = this.begin();
    const path = mode === 'setup' ? '/api/auth/2fa/confirm' : '/api/auth/2fa';
    const body = mode === 'recovery' ? { recovery_code: code.trim() } : { code: code.replace(/\s/g, '') };
    prepareDerivation();
    const answer = await this.site.inTurn(() => this.sendSignIn(path, body, since));
    if (!answer) return;
    this.completeSignIn(answer, answer.recovery_codes ?? []);
    if (answer.next === 'password_change') {
      return this.update({ phase: 'password_change', passwordKnown: this.password !== null });
    }
    const password = this.password;
    this.password = null;
    if (password !== null) await this.#ensureKey(answer.user.id, password, since);
    await this.continueAfterUnlock(true, since);
  }

  acknowledgeRecoveryCodes(): void {
    this.update({ recoveryCodes: [] });
    void this.continueAfterUnlock(true, this.begin());
  }

  /** The password change that the site demands before the app opens. */
  async changePassword(current: string | null, next: string): Promise<void> {
    const since = this.begin();
    await this.#savePassword(current, next, since);
    await this.continueAfterUnlock(true, since);
  }

  /** A password change from the settings: the phase stays the same. */
  changeOwnPassword(current: string | null, next: string): Promise<void> {
    return this.#savePassword(current, next, this.begin());
  }

  async unlockWithPassword(password: string): Promise<void> {
    const user = this.user();
    if (!user) return;
    const since = this.begin();
    const { key: record } = await this.api.get<{ key: UserKeyRecord | null }>('/api/keys/me');
    if (!record) throw new ApiFailure(409, 'no_key');
    const key = await this.#keys.unwrapUserKey(user.id, record, password).catch(refusedAs('wrong_password'));
    this.keep(key, since);
    await this.continueAfterUnlock(false, since);
  }

  /** Cancels an unfinished sign-in. */
  cancelSignIn(): void {
    if (this.user()) {
      // The site has already accepted the sign-in and only the key is missing: log out there, too.
      void this.site.leave();
      return this.drop(false);
    }
    this.end();
    this.update({ phase: 'signed_out', recoveryCodes: [] });
  }

  signOut(): Promise<void> {
    return (this.#leaving ??= this.#leave().finally(() => (this.#leaving = null)));
  }

  async setLanguage(locale: Locale): Promise<void> {
    const since = this.begin();
    await this.api.post('/api/profile/locale', { locale });
    if (this.ended(since)) return;
    rememberLocale(locale);
    const user = this.user();
    if (user) this.update({ user: { ...user, locale } });
  }

  /** Stores the user's key behind the system's Touch ID prompt. */
  async enableBiometrics(): Promise<void> {
    const since = this.begin();
    const user = this.user();
    const key = this.biometric && this.unlockedKey();
    if (this.biometric && user && key) {
      try {
        const device = await this.api.post<{ token: string; id: number }>('/api/profile/devices/trust');
        if (this.ended(since)) return;
        const record = {
          user_id: user.id,
          device_token: device.token,
          device_id: device.id,
          public_key: b64Encode(key.publicKey),
          secret_key: b64Encode(key.secretKey),
        };
        await this.biometric.save(record, user.name).catch(async (failure: unknown) => {
          await this.api.post(`/api/profile/devices/trusted/${device.id}/delete`).catch(() => {});
          throw failure;
        });
      } finally {
        key.secretKey.fill(0);
      }
      // A sign-out during the awaits deleted the record before it was written: delete it again.
      if (this.ended(since)) return this.forgetBiometricRecord();
      await this.refreshBiometric();
    }
    await this.continueAfterUnlock(false, since);
  }

  /** Declines for now: the offer comes again after the next sign-in. */
  skipBiometrics(): void {
    void this.continueAfterUnlock(false, this.begin());
  }

  async signInWithBiometrics(): Promise<void> {
    const since = this.begin();
    const record = await this.biometric?.release();
    if (!record) return this.refreshBiometric();
    const answer = await this.site
      .inTurn(async () => {
        await this.site.settleOldLogin();
        await this.api.refreshCsrf();
        return this.sendSignIn('/api/auth/device', { token: record.device_token }, since);
      })
      .catch(async (failure: unknown) => {
        if (failure instanceof ApiFailure && failure.status === 401) await this.forgetBiometricRecord();
        throw failure;
      });
    if (!answer) return;
    this.completeSignIn(answer, []);
    this.update({ idle: false, notice: null });
    if (answer.next === 'password_change') return this.update({ phase: 'password_change', passwordKnown: false });
    try {
      await this.#unlockFromRecord(record, since);
    } catch {
      // The sign-in itself succeeded. The lock screen now asks for the password, which opens the key.
      await this.continueAfterUnlock(false, since);
    }
  }

  async unlockWithBiometrics(): Promise<void> {
    if (!this.biometric || !this.user()) return;
    const since = this.begin();
    const record = await this.biometric.release();
    if (record) await this.#unlockFromRecord(record, since);
    else await this.refreshBiometric();
  }

  async #leave(): Promise<void> {
    this.end();
    await this.beforeSignOut();
    const label = await this.biometric?.label();
    // Only the user's own sign-out deletes the Touch ID record. If the site ends the session, the record still signs the user in.
    if (label && label.user_id === this.user()?.id) await this.forgetBiometricRecord();
    // Requests that are still waiting must not be sent with the next user's login.
    this.api.changeLogin();
    await this.site.leave();
    this.drop(false);
  }

  /** Opens or creates the user's key. If that fails, the lock screen asks for the password again. */
  async #ensureKey(userId: number, password: string, since: SessionSnapshot): Promise<void> {
    const api = {
      get: (path: string) => this.api.get(path),
      // A late request would store the new key for the user who has signed in since.
      post: (path: string, body: object) => (this.ended(since) ? Promise.reject(signedOut()) : this.api.post(path, body)),
    };
    for (let tries = 1; !this.ended(since); tries++) {
      try {
        const key = await this.#keys.ensureUserKey(api, userId, password);
        return key ? this.keep(key, since) : undefined;
      } catch {
        if (tries === KEY_TRIES || this.ended(since)) return;
      }
      await new Promise((done) => setTimeout(done, withJitter(KEY_PAUSE_MS * tries)));
    }
  }

  async #savePassword(current: string | null, next: string, since: SessionSnapshot): Promise<void> {
    const user = this.user();
    const proof = current ?? this.password;
    if (!user || proof === null) throw new ApiFailure(422, 'invalid_request');
    const { body, key } = await this.#keys
      .rewrapForPasswordChange(this.api, user.id, proof, next)
      .catch((failure: unknown) => this.#changedBefore(failure, user.id, next))
      .catch(refusedAs('invalid_credentials'));
    try {
      // Nothing has changed yet: returning without an error would look like a successful password change.
      if (this.ended(since)) throw signedOut();
      if (body) {
        const answer = await this.api.post<{ user: SessionUser }>('/api/auth/password', body, AUTH).catch((failure: unknown) => {
          if (failure instanceof ApiFailure && (failure.status === 0 || failure.status >= 500)) this.#unanswered = user.id;
          throw failure;
        });
        if (this.ended(since)) return;
        this.update({ user: answer.user });
      }
      this.#unanswered = null;
      if (key) this.keep(key, since);
    } finally {
      key?.secretKey.fill(0);
    }
    this.password = null;
    if (!key) await this.#ensureKey(user.id, next, since);
  }

  /** Handles a retry after a lost answer: if the new password already opens the key, the earlier attempt succeeded. */
  async #changedBefore(failure: unknown, userId: number, next: string): Promise<{ body: null; key: UnlockedKey }> {
    if (this.#unanswered !== userId || !(failure instanceof WrongKeyPassword)) throw failure;
    const { key: record } = await this.api.get<{ key: UserKeyRecord | null }>('/api/keys/me');
    if (!record) throw failure;
    return { body: null, key: await this.#keys.unwrapUserKey(userId, record, next) };
  }

  async #unlockFromRecord(record: BiometricRecord, since: SessionSnapshot): Promise<void> {
    await sodiumReady();
    const { key } = await this.api.get<{ key: UserKeyRecord | null }>('/api/keys/me');
    if (this.ended(since)) return;
    if (record.user_id !== this.user()?.id || record.public_key !== key?.public_key) {
      await this.forgetBiometricRecord();
      if (!this.ended(since)) this.update({ phase: 'locked', notice: 'error_biometric_outdated' });
      return;
    }
    const { user_id: userId, public_key, secret_key } = record;
    this.keep({ userId, publicKey: b64Decode(public_key), secretKey: b64Decode(secret_key) }, since);
    await this.continueAfterUnlock(false, since);
  }

  #lost(reason: SignedOutReason): void {
    // During the user's own sign-out a refusal is expected, and the remaining steps still need the user.
    if (!this.user() || this.#leaving) return;
    if (reason === 'password_expired') this.update({ phase: 'password_change', passwordKnown: false });
    else this.drop(true);
  }
}

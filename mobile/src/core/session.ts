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
import { apart } from './poller';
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

/** How often a new user's key is tried for: without it only another sign-in helps. */
const KEY_TRIES = 3;
const KEY_PAUSE_MS = 1000;

const signedOut = () => new ApiFailure(401, 'unauthenticated');

/** Turns "this password does not open the key" into the failure that a screen explains. */
const refusedAs = (code: string) => (failure: unknown) => {
  throw failure instanceof WrongKeyPassword ? new ApiFailure(403, code) : failure;
};

/** Who is signed in, and which screen leads on from here. */
export class Session extends SessionEntry {
  readonly #keys: KeyService;
  #starting: Promise<void> | null = null;
  /** The sign-out under way. */
  #leaving: Promise<void> | null = null;
  /** Whose new password the site may have taken without an answer. */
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

  /** Finds out where the user stands, at the start and at each retry. Once at a time: a late "signed out" would undo a sign-in. */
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
    // The site names the step, but only those that need nobody signed in yet.
    const step = (['two_factor', 'two_factor_setup'] as const).find((known) => known === next);
    this.update({ phase: step ?? 'signed_out', idle: false });
  }

  /** For the authenticator app: the secret to type and the address that carries it. */
  setupSecret(): Promise<{ secret: string; uri: string }> {
    return this.api.get('/api/auth/2fa/setup', AUTH);
  }

  async submitCode(code: string, mode: CodeMode): Promise<void> {
    const since = this.begin();
    const path = mode === 'setup' ? '/api/auth/2fa/confirm' : '/api/auth/2fa';
    const body = mode === 'recovery' ? { recovery_code: code.trim() } : { code: code.replace(/\s/g, '') };
    prepareDerivation();
    const answer = await this.site.inTurn(() => this.enter(path, body, since));
    if (!answer) return;
    this.welcome(answer, answer.recovery_codes ?? []);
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

  /** The change that the site demands before anything else. */
  async changePassword(current: string | null, next: string): Promise<void> {
    const since = this.begin();
    await this.#savePassword(current, next, since);
    await this.continueAfterUnlock(true, since);
  }

  /** A change from the settings: the phase stays. */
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

  /** Leaves a half-finished sign-in. */
  cancelSignIn(): void {
    if (this.user()) {
      // The site has accepted already; only the key was still to come.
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

  /** Keeps the user's key behind the system's prompt from now on. */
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
      // A sign-out that came meanwhile has forgotten the record before it was written.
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
        return this.enter('/api/auth/device', { token: record.device_token }, since);
      })
      .catch(async (failure: unknown) => {
        if (failure instanceof ApiFailure && failure.status === 401) await this.forgetBiometricRecord();
        throw failure;
      });
    if (!answer) return;
    this.welcome(answer, []);
    this.update({ idle: false, notice: null });
    if (answer.next === 'password_change') return this.update({ phase: 'password_change', passwordKnown: false });
    try {
      await this.#unlockFromRecord(record, since);
    } catch {
      // The sign-in stands; the password opens the key once the site answers again.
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
    // The user's own sign-out is meant for good; a lost session keeps the record as the way back.
    if (label && label.user_id === this.user()?.id) await this.forgetBiometricRecord();
    // What is still to go must not find the next user.
    this.api.changeLogin();
    await this.site.leave();
    this.drop(false);
  }

  /** Opens or makes the user's key. Without it the lock screen asks for the password again. */
  async #ensureKey(userId: number, password: string, since: SessionSnapshot): Promise<void> {
    const api = {
      get: (path: string) => this.api.get(path),
      // Sent late, a new key would be stored for whoever has signed in since.
      post: (path: string, body: object) => (this.ended(since) ? Promise.reject(signedOut()) : this.api.post(path, body)),
    };
    for (let tries = 1; !this.ended(since); tries++) {
      try {
        const key = await this.#keys.ensureUserKey(api, userId, password);
        return key ? this.keep(key, since) : undefined;
      } catch {
        if (tries === KEY_TRIES || this.ended(since)) return;
      }
      await new Promise((done) => setTimeout(done, apart(KEY_PAUSE_MS * tries)));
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
      // Nothing has changed yet, so a silent end would tell the user of a new password that isn't.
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

  /** An earlier try has arrived, and only its answer got lost, when the new password opens the key already. */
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
    // During the own sign-out a refusal is no news, and the rest of it still needs to know who leaves.
    if (!this.user() || this.#leaving) return;
    if (reason === 'password_expired') this.update({ phase: 'password_change', passwordKnown: false });
    else this.drop(true);
  }
}

import { rememberLocale } from '../i18n';
import type { ApiClient } from './api-client';
import { ApiFailure } from './api-failure';
import type { BiometricStore } from './biometric-store';
import { SessionLock, type SessionSnapshot } from './session-lock';
import type { SessionUser, SignInAnswer } from './session-state';
import { SiteLogin, type LogoutMark } from './site-login';

/** The steps that all kinds of sign-in and unlock share. */
export class SessionEntry extends SessionLock {
  protected readonly api: ApiClient;
  protected readonly site: SiteLogin;
  protected readonly biometric: BiometricStore | null;

  constructor(api: ApiClient, biometric: BiometricStore | null, logoutMark: LogoutMark) {
    super();
    this.api = api;
    this.biometric = biometric;
    this.site = new SiteLogin(api, logoutMark);
  }

  async refreshBiometric(): Promise<void> {
    const store = this.biometric;
    if (!store) return;
    const [available, kind, label] = await Promise.all([store.available(), store.kind(), store.label()]);
    this.update({ biometric: { available, kind, label } });
  }

  async forgetBiometricRecord(): Promise<void> {
    await this.biometric?.forget();
    await this.refreshBiometric();
  }

  /** Sends a sign-in request. If the user has cancelled meanwhile, it logs out again and returns null. Call it within `site.inTurn`. */
  protected async sendSignIn(path: string, body: object, since: SessionSnapshot): Promise<SignInAnswer | null> {
    const answer = await this.api.post<SignInAnswer>(path, body, { auth: true });
    this.site.replaced();
    if (!this.ended(since)) return answer;
    await this.site.logOut();
    return null;
  }

  protected completeSignIn(answer: SignInAnswer, recoveryCodes: readonly string[]): void {
    const { user, device_mark } = answer;
    this.api.changeLogin();
    this.applyLocale(user);
    this.update({ user, recoveryCodes });
    this.announceSignIn(user, device_mark);
  }

  protected applyLocale(user: SessionUser): void {
    rememberLocale(user.locale === 'uk' ? 'uk' : 'en');
  }

  /** Picks the phase after a sign-in or an unlock. */
  protected async continueAfterUnlock(offer: boolean, since: SessionSnapshot): Promise<void> {
    const user = this.user();
    if (!user || this.ended(since)) return;
    if (this.state.get().recoveryCodes.length > 0) return this.update({ phase: 'recovery_codes' });
    const offered = offer && this.hasKey() && (await this.#offersBiometrics(user));
    if (this.ended(since)) return;
    // Check the key again after the awaits: the phase must never be "ready" without a key.
    if (!this.hasKey()) this.update({ phase: 'locked' });
    else this.update({ phase: offered ? 'offer_biometrics' : 'ready', notice: null });
  }

  /** Whether to offer Touch ID. If this device already has the user's record, it is linked to the new sign-in instead. */
  async #offersBiometrics(user: SessionUser): Promise<boolean> {
    if (!(await this.biometric?.available())) return false;
    const label = await this.biometric?.label();
    if (label?.user_id !== user.id) return true;
    try {
      await this.api.post(`/api/profile/devices/trusted/${label.device_id}/link`);
    } catch (failure) {
      if (failure instanceof ApiFailure && failure.status === 404) await this.forgetBiometricRecord();
    }
    return false;
  }
}

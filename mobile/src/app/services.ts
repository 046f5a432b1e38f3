import { ApiClient } from '../core/api-client';
import { BiometricStore } from '../core/biometric-store';
import { Session } from '../core/session';
import {
  AuthenticationType,
  canUseBiometricAuthentication,
  hasHardwareAsync,
  isEnrolledAsync,
  supportedAuthenticationTypesAsync,
} from '../desktop/biometric';
import { BASE_URL, userAgent } from '../desktop/constants';
import {
  AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY,
  sealedItems,
  WHEN_PASSCODE_SET_THIS_DEVICE_ONLY,
  type SealedStoreOptions,
} from '../desktop/sealed-store';
import { apiTransport } from '../desktop/transport';
import { t } from '../i18n';

function build() {
  const api = new ApiClient({ baseUrl: BASE_URL, userAgent: userAgent(), ...apiTransport() });
  const biometric = new BiometricStore<SealedStoreOptions>({
    items: sealedItems,
    hardware: {
      available: async () => (await hasHardwareAsync()) && (await isEnrolledAsync()) && canUseBiometricAuthentication(),
      kind: async () =>
        (await supportedAuthenticationTypesAsync()).includes(AuthenticationType.FINGERPRINT) ? 'fingerprint' : 'biometrics',
    },
    protected: () => ({
      requireAuthentication: true,
      authenticationPrompt: t('biometric_prompt'),
      keychainAccessible: WHEN_PASSCODE_SET_THIS_DEVICE_ONLY,
    }),
    plain: { keychainAccessible: AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY },
  });
  const session = new Session(api, undefined, biometric);
  return { api, biometric, session };
}

export type Services = ReturnType<typeof build>;

let kept: Services | null = null;

/** The page's long-lived services, built at the first call. */
export const services = (): Services => (kept ??= build());

export const sessionReady = (): boolean => services().session.state.get().phase === 'ready';

import { bridge } from './bridge';

export const AuthenticationType = { FINGERPRINT: 1, FACIAL_RECOGNITION: 2, IRIS: 3 } as const;

const available = async (): Promise<boolean> => (await bridge().biometric.available()) === true;

export const hasHardwareAsync = available;
export const isEnrolledAsync = available;
export const supportedAuthenticationTypesAsync = async (): Promise<number[]> => [AuthenticationType.FINGERPRINT];

let usable = false;
void available().then(
  (answer) => (usable = answer),
  () => {},
);

/** The answer of the one question asked when the page loaded; false until it came. */
export const canUseBiometricAuthentication = (): boolean => usable;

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

/** Whether Touch ID can be used. The shell is asked once, when the page loads; until it answers, this is false. */
export const canUseBiometricAuthentication = (): boolean => usable;

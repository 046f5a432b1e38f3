import { requestPermissionsAsync } from '../desktop/notifications';

/** The device's push tokens at the site. The desktop has none, so there is nothing to register or to take back: notices come while the app runs. */
export class PushRegistration {
  async enable(): Promise<void> {
    await requestPermissionsAsync();
  }
  async disable(): Promise<void> {}
  forget(): void {}
  stop(): void {}
  registered = (): Record<string, string> => ({});
}

import { requestPermissionsAsync } from '../desktop/notifications';

/** The desktop has no push tokens, so nothing is registered at the site: notifications arrive only while the app runs. */
export class PushRegistration {
  async enable(): Promise<void> {
    await requestPermissionsAsync();
  }
  async disable(): Promise<void> {}
  forget(): void {}
  stop(): void {}
  registered = (): Record<string, string> => ({});
}

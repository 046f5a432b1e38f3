/*
 * The desktop app neither blocks nor detects screenshots, so these functions do nothing. They exist so that chats can call them on every
 * system.
 */

/** Whether the app can detect screenshots. */
export const NOTICES_SCREENSHOTS: boolean = false;

export const preventScreenCaptureAsync = async (_tag: string): Promise<void> => {};
export const allowScreenCaptureAsync = async (_tag: string): Promise<void> => {};
export const addScreenshotListener = (_listener: () => void): { remove(): void } => ({ remove: () => {} });
export const usePreventScreenCapture = (_tag: string): void => {};

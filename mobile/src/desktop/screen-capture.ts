/*
 * Desktop systems neither keep a chat off screenshots nor tell an app that one was taken: all of this does nothing here. A
 * chat that asks for it works the same where they do.
 */

/** Whether the app learns of screenshots. */
export const NOTICES_SCREENSHOTS: boolean = false;

export const preventScreenCaptureAsync = async (_tag: string): Promise<void> => {};
export const allowScreenCaptureAsync = async (_tag: string): Promise<void> => {};
export const addScreenshotListener = (_listener: () => void): { remove(): void } => ({ remove: () => {} });
export const usePreventScreenCapture = (_tag: string): void => {};

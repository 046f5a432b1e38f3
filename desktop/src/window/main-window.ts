// The main window, for all modules of the shell.
import type { BrowserWindow } from 'electron';
import type { EventChannel } from '../bridge/channels';
import { APP_ORIGIN } from '../config';
import { isAppOrigin } from '../lib';

const APP_URL = `${APP_ORIGIN}/`;

let window: BrowserWindow | null = null;

/** The main window, or null if there is none. */
export const mainWindow = (): BrowserWindow | null => (window?.isDestroyed() ? null : window);

export function setMainWindow(made: BrowserWindow | null): void {
  window = made;
}

export function showWindow(): void {
  const shown = mainWindow();
  if (!shown) return;
  if (shown.isMinimized()) shown.restore();
  shown.show();
  shown.focus();
}

/** Sends an event to the page, if there is one. */
export function sendToPage(channel: EventChannel, ...values: unknown[]): void {
  const contents = mainWindow()?.webContents;
  if (contents && !contents.isDestroyed()) contents.send(channel, ...values);
}

export function loadApp(): void {
  // The listener of "did-fail-load" reports a failure and tries again.
  mainWindow()
    ?.loadURL(APP_URL)
    .catch(() => {});
}

/** Kills the page's process, and waits until Electron reports its end: only then does the next load get a new process. */
export async function endPageProcess(): Promise<void> {
  const contents = mainWindow()?.webContents;
  if (!contents || contents.isCrashed()) return;
  const gone = new Promise((done) => contents.once('render-process-gone', done));
  contents.forcefullyCrashRenderer();
  await gone;
}

export function loadCurrentOrApp(): void {
  const contents = mainWindow()?.webContents;
  if (contents && isAppOrigin(contents.getURL())) contents.reload();
  else loadApp();
}

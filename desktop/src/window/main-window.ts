// The one main window, as every module of the shell finds it.
import type { BrowserWindow } from 'electron';
import type { EventChannel } from '../bridge/channels';
import { APP_ORIGIN } from '../config';
import { isAppOrigin } from '../lib';

const APP_URL = `${APP_ORIGIN}/`;

let window: BrowserWindow | null = null;

/** The main window while it lives. */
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

/** An event for a page that is gone is dropped. */
export function sendToPage(channel: EventChannel, ...values: unknown[]): void {
  const contents = mainWindow()?.webContents;
  if (contents && !contents.isDestroyed()) contents.send(channel, ...values);
}

export function loadApp(): void {
  // A failed load is reported, and tried again, by the window's own listener.
  mainWindow()
    ?.loadURL(APP_URL)
    .catch(() => {});
}

/** Ends once the runtime has told of it, so that what is loaded next gets a process of its own. */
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

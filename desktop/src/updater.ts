import { app } from 'electron';
import type { BrowserWindow } from 'electron';
import { messageBox } from './dialogs';
import { t } from './i18n';

export interface UpdaterOptions {
  /** The site's origin. */
  baseUrl: string;
  window(): BrowserWindow | null;
  /** Called before the updater ends the app, so that the window closes instead of hiding. */
  beforeRestart(): void;
}

let options: UpdaterOptions | null = null;

export async function startUpdater(given: UpdaterOptions): Promise<void> {
  options = given;
}

/** A check that the user asked for. */
export function checkForUpdates(): void {
  if (app.isPackaged) return;
  const window = options?.window() ?? null;
  const parent = window?.isVisible() ? window : null;
  void messageBox(parent, { type: 'info', message: t('updatesInDevelopment'), buttons: [t('ok')] }).catch(() => {});
}

/** Whether the platform's installer is taking over: nothing may hold the quit back then. */
export const isInstallingUpdate = (): boolean => false;

import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { app } from 'electron';
import type { FileRoots } from './bridge/bridge';
import { APP_ID, KEYCHAIN_NAME, PRODUCT_NAME, TDLIB_DIR } from './config';
import { roots } from './files/local-files';

/** Sets the app's name and its profile folder. Must run before Electron is ready. */
export function setUpProfile(): void {
  // Electron names the profile folder after the first name, and the keychain item after the second.
  app.setName(PRODUCT_NAME);
  const profile = app.getPath('userData') + (app.isPackaged ? '' : '-dev');
  app.setName(KEYCHAIN_NAME);
  // Electron accepts only an existing folder.
  mkdirSync(profile, { recursive: true });
  app.setPath('userData', profile);
  if (process.platform === 'darwin') app.setAboutPanelOptions({ applicationName: PRODUCT_NAME });
  // Windows assigns notifications by this id. With the installed app's id, a run from source would get its notifications.
  app.setAppUserModelId(app.isPackaged ? APP_ID : `${APP_ID}.dev`);
}

export const telegramRoot = (): string => path.join(app.getPath('userData'), TDLIB_DIR);

let made: FileRoots | undefined;

export const fileRoots = (): FileRoots => (made ??= roots(app.getPath('userData')));

import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { app } from 'electron';
import type { FileRoots } from './bridge/bridge';
import { APP_ID, KEYCHAIN_NAME, PRODUCT_NAME, TDLIB_DIR } from './config';
import { roots } from './files/local-files';

/** Names the application and chooses its profile folder. Must run before the runtime is ready. */
export function settleProfile(): void {
  // The folder is named after the product, the key-store item after the name that stays.
  app.setName(PRODUCT_NAME);
  const profile = app.getPath('userData') + (app.isPackaged ? '' : '-dev');
  app.setName(KEYCHAIN_NAME);
  // The runtime takes only a folder that is there.
  mkdirSync(profile, { recursive: true });
  app.setPath('userData', profile);
  if (process.platform === 'darwin') app.setAboutPanelOptions({ applicationName: PRODUCT_NAME });
  // Windows puts it into the start menu, where a run from source would take the installed app's notices.
  app.setAppUserModelId(app.isPackaged ? APP_ID : `${APP_ID}.dev`);
}

export const telegramRoot = (): string => path.join(app.getPath('userData'), TDLIB_DIR);

let made: FileRoots | undefined;

export const fileRoots = (): FileRoots => (made ??= roots(app.getPath('userData')));

import { shell } from 'electron';
import type { WebContents } from 'electron';
import { createExternalOpener, messageBox } from './dialogs';
import { t } from '../i18n';
import { blocksNavigation, isAppOrigin, isSafeExternal } from '../lib';
import type { Navigation } from '../lib';
import { mainWindow } from './main-window';

/** Whether a window may show an address. Only the app itself may be shown. */
export const mayShow = (url: string): boolean => isAppOrigin(url);

/** Opens an address outside the app without asking the user. */
export function openOutside(url: string): void {
  if (isSafeExternal(url)) void shell.openExternal(url).catch(() => {});
}

/** Asks the user before an address from the page is opened outside the app. There is one for all windows, so only one question is open. */
export const askOutside = createExternalOpener({
  async confirm(host) {
    const { response } = await messageBox(mainWindow(), {
      type: 'question',
      message: t('openLinkTitle'),
      detail: t('openLinkDetail', { host }),
      buttons: [t('cancel'), t('openLink')],
      defaultId: 0,
      cancelId: 0,
      noLink: true,
    });
    return response === 1;
  },
  open: openOutside,
});

/** Blocks navigation to other sites. For the main window's page, it offers to open the address in the browser. */
export function lockDown(contents: WebContents): void {
  const leave = (url: string) => {
    if (contents === mainWindow()?.webContents) void askOutside(url);
  };
  const judge = (kind: Navigation['kind']) => (event: { url: string; isMainFrame?: boolean; preventDefault(): void }) => {
    const isMainFrame = event.isMainFrame ?? true;
    if (!blocksNavigation({ kind, url: event.url, isMainFrame }, mayShow)) return;
    event.preventDefault();
    if (isMainFrame) leave(event.url);
  };
  // Frames inside the page are mini apps, which may navigate inside their own frame.
  contents.on('will-navigate', judge('navigate'));
  contents.on('will-redirect', judge('redirect'));
  contents.on('will-attach-webview', (event) => event.preventDefault());
  contents.setWindowOpenHandler(({ url }) => {
    leave(url);
    return { action: 'deny' };
  });
}

import { shell } from 'electron';
import type { WebContents } from 'electron';
import { createExternalOpener, messageBox } from './dialogs';
import { t } from '../i18n';
import { blocksNavigation, isAppOrigin, isSafeExternal } from '../lib';
import type { Navigation } from '../lib';
import { mainWindow } from './main-window';

/** A window shows the app itself and nothing else. */
export const mayShow = (url: string): boolean => isAppOrigin(url);

/** Hands an address of the shell's own making to the system, without a question. */
export function openOutside(url: string): void {
  if (isSafeExternal(url)) void shell.openExternal(url).catch(() => {});
}

/** The question before an address of the page leaves for the system; one for the whole process. */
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

/** Keeps a web page where it is. Only the main window's page may ask to leave; any other is stopped in silence. */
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
  // Frames inside the page are mini apps, which load and move within their own frame.
  contents.on('will-navigate', judge('navigate'));
  contents.on('will-redirect', judge('redirect'));
  contents.on('will-attach-webview', (event) => event.preventDefault());
  contents.setWindowOpenHandler(({ url }) => {
    leave(url);
    return { action: 'deny' };
  });
}

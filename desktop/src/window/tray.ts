import path from 'node:path';
import { app, Menu, Tray } from 'electron';
import { PRODUCT_NAME } from '../config';
import { t } from '../i18n';
import type { UnreadBadge } from './unread';

export interface TrayActions {
  open(): void;
  startsAtLogin(): boolean;
  setStartAtLogin(enabled: boolean): void;
  checkForUpdates(): void;
  quit(): void;
}

const IMAGES =
  process.platform === 'darwin'
    ? { plain: 'trayTemplate.png', dotted: 'trayUnreadTemplate.png' }
    : { plain: 'tray.png', dotted: 'tray-unread.png' };

let tray: Tray | null = null;
let unread: UnreadBadge | null = null;
let buildMenu = (): void => {};

const image = () => path.join(__dirname, 'assets', unread ? IMAGES.dotted : IMAGES.plain);
const toolTip = () => (unread ? `${PRODUCT_NAME} — ${t('unread', { count: unread.label })}` : PRODUCT_NAME);

export function createTray(actions: TrayActions): void {
  const made = new Tray(image());
  tray = made;
  made.setToolTip(toolTip());
  buildMenu = () =>
    made.setContextMenu(
      Menu.buildFromTemplate([
        { label: t('open'), click: () => actions.open() },
        { type: 'separator' },
        {
          label: t('startAtLogin'),
          type: 'checkbox',
          checked: actions.startsAtLogin(),
          // In a run from source the login item would start plain Electron.
          enabled: app.isPackaged,
          click: ({ checked }) => {
            actions.setStartAtLogin(checked);
            // Build the menu again: the system may have refused the change.
            buildMenu();
          },
        },
        { label: t('checkForUpdates'), click: () => actions.checkForUpdates() },
        { type: 'separator' },
        { label: t('quit'), click: () => actions.quit() },
      ]),
    );
  buildMenu();
  if (process.platform !== 'darwin') made.on('click', () => actions.open());
}

/** Updates all texts after the language has changed. */
export function refreshTray(): void {
  buildMenu();
  if (tray && !tray.isDestroyed()) tray.setToolTip(toolTip());
}

export function showUnreadInTray(now: UnreadBadge | null): void {
  if (!tray || tray.isDestroyed()) return;
  const dotChanges = (now === null) !== (unread === null);
  unread = now;
  tray.setToolTip(toolTip());
  if (dotChanges) tray.setImage(image());
}

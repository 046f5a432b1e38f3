import { app, nativeImage } from 'electron';
import type { BrowserWindow, NativeImage } from 'electron';
import { t } from '../i18n';
import { badgePng } from '../lib';

export interface UnreadBadge {
  count: number;
  label: string;
}

const overlays = new Map<string, NativeImage>();

function overlay(label: string): NativeImage {
  let image = overlays.get(label);
  if (!image) {
    image = nativeImage.createEmpty();
    for (const scaleFactor of [1, 2]) image.addRepresentation({ scaleFactor, buffer: badgePng(label, 16 * scaleFactor) });
    overlays.set(label, image);
  }
  return image;
}

/** Shows the unread count on the Dock icon, the taskbar button or the launcher. */
export function showUnread(window: BrowserWindow, unread: UnreadBadge | null): void {
  if (process.platform === 'darwin') app.dock?.setBadge(unread?.label ?? '');
  else if (process.platform !== 'win32') app.setBadgeCount(unread?.count ?? 0);
  else if (unread) window.setOverlayIcon(overlay(unread.label), t('unread', { count: unread.label }));
  else window.setOverlayIcon(null, '');
}

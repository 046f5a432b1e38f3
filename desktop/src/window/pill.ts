// The small panel above all windows: the clock of a screen share, or the caller while the window is out of sight.
import { join } from 'node:path';
import { BrowserWindow, ipcMain, screen } from 'electron';
import type { PillAction } from '../bridge/bridge';
import { PRODUCT_NAME } from '../config';
import { getLanguage, t } from '../i18n';

const SIZE = { width: 420, height: 60 };
const FROM_TOP = 12;

export type PillMode = 'share' | 'ring';
export interface PillHost {
  sendToPage(channel: 'pill-action', action: PillAction): void;
  showWindow(): void;
}

let panel: { window: BrowserWindow; mode: PillMode } | null = null;

export const pillMode = (): PillMode | null => panel?.mode ?? null;

function queryOf(mode: PillMode, texts: { title: string; text: string } | undefined): Record<string, string> {
  const lang = getLanguage();
  if (mode === 'share') return { mode, title: t('sharingTitle'), back: t('sharingBack'), stop: t('sharingStop'), lang };
  // Half an emoji, as a shortened name may end in, cannot be put into an address: the panel would never load.
  const title = texts?.title.replace(/\p{Surrogate}/gu, '') || PRODUCT_NAME;
  return { mode, title, text: texts?.text ?? '', stop: t('decline'), answer: t('answer'), lang };
}

/** In the same mode the panel only comes forward: a clock runs on, a caller stays. */
export function showPill(mode: PillMode, texts?: { title: string; text: string }): void {
  if (panel && !panel.window.isDestroyed() && panel.mode === mode) {
    panel.window.showInactive();
    return;
  }
  hidePill();
  const area = screen.getPrimaryDisplay().workArea;
  const window = new BrowserWindow({
    ...SIZE,
    // A panel floats over full-screen apps without the app leaving the dock for it.
    ...(process.platform === 'darwin' && { type: 'panel' }),
    x: Math.round(area.x + (area.width - SIZE.width) / 2),
    y: area.y + FROM_TOP,
    title: PRODUCT_NAME,
    show: false,
    frame: false,
    transparent: true,
    hasShadow: false,
    resizable: false,
    minimizable: false,
    maximizable: false,
    fullscreenable: false,
    skipTaskbar: true,
    focusable: false,
    // It is never the active window, and macOS would spend each click on trying to make it so.
    acceptFirstMouse: true,
    alwaysOnTop: true,
    webPreferences: {
      preload: join(__dirname, 'pill-preload.cjs'),
      contextIsolation: true,
      sandbox: true,
      nodeIntegration: false,
      devTools: false,
    },
  });
  panel = { window, mode };
  window.setAlwaysOnTop(true, 'floating');
  window.setVisibleOnAllWorkspaces(true, { visibleOnFullScreen: true, skipTransformProcessType: true });
  // The others in the call must not see it.
  window.setContentProtection(true);
  window.once('ready-to-show', () => window.showInactive());
  window.on('closed', () => {
    if (panel?.window === window) panel = null;
  });
  // A panel closed while it loads has nothing left to load.
  window.loadFile(join(__dirname, 'pill.html'), { query: queryOf(mode, texts) }).catch(() => {});
}

export function hidePill(): void {
  const window = panel?.window;
  panel = null;
  if (window && !window.isDestroyed()) window.close();
}

/** Registers the handler of the panel's buttons; called once at load. */
export function attachPill({ sendToPage, showWindow }: PillHost): void {
  ipcMain.on('pill', (event, pressed: unknown) => {
    if (!panel || panel.window.isDestroyed() || event.sender !== panel.window.webContents) return;
    const { mode } = panel;
    if (mode === 'ring' && pressed === 'stop') {
      sendToPage('pill-action', 'decline-call');
      hidePill();
      return;
    }
    if (pressed === (mode === 'ring' ? 'answer' : 'stop')) {
      sendToPage('pill-action', mode === 'ring' ? 'answer-call' : 'stop-sharing');
      hidePill();
    }
    showWindow();
  });
}

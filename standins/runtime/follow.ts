// Chromium tells nobody when a person moves, minimises or leaves its window: the stand-in has to look.
import { setTimeout as pause } from 'node:timers/promises';
import { BrowserWindow } from './browser-window';
import type { Bounds } from './desk';

const LOOK_MS = 250;

interface Sight {
  state: 'normal' | 'minimized' | 'maximized' | 'fullscreen';
  bounds: Bounds;
  focused: boolean;
}

async function look({ webContents }: BrowserWindow): Promise<Sight> {
  await webContents.attached;
  type Found = { bounds: { left: number; top: number; width: number; height: number; windowState: Sight['state'] } };
  const { result } = await webContents.cdp<{ result: { value: boolean } }>('Runtime.evaluate', { expression: 'document.hasFocus()' });
  const { left: x, top: y, width, height, windowState } = (await webContents.cdp<Found>('Browser.getWindowForTarget')).bounds;
  return { state: windowState, bounds: { x, y, width, height }, focused: result.value };
}

/** Only a change counts: without a window manager the real window ignores much of what the shell asks. */
function takeNote(window: BrowserWindow, before: Sight, now: Sight): void {
  if (now.state !== before.state) {
    if (now.state !== 'minimized') {
      if (window.isMinimized()) window.restore();
      window.showInactive();
    } else if (window.isVisible()) window.minimize();
    if (now.state === 'maximized') window.maximize();
    if (now.state === 'normal') window.unmaximize();
    if (now.state !== 'minimized') window.setFullScreen(now.state === 'fullscreen');
  }
  if (now.state === 'normal' && JSON.stringify(now.bounds) !== JSON.stringify(before.bounds)) window.setBounds(now.bounds);
  if (now.focused !== before.focused) window[now.focused ? 'focus' : 'blur']();
}

export async function followPerson(): Promise<void> {
  let before: Sight | null = null;
  for (;;) {
    await pause(LOOK_MS, undefined, { ref: false });
    const [window] = BrowserWindow.getAllWindows();
    const now: Sight | null = window ? await look(window).catch(() => before) : null;
    const last = before;
    if (window && !window.isDestroyed() && last && now) window.follow(() => takeNote(window, last, now));
    before = now;
  }
}

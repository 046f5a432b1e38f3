import { screen } from 'electron';
import { WINDOW } from '../config';
import { mainWindow } from './main-window';
import { load, save } from '../store/settings';
import type { Bounds } from '../store/settings';

/** Where the window was, or its size alone when no display shows that place any more. */
export function restoredBounds(): Bounds {
  const saved = load().bounds;
  if (typeof saved?.width !== 'number' || typeof saved.height !== 'number') return { width: WINDOW.width, height: WINDOW.height };
  const displays = screen.getAllDisplays();
  const areas = displays.map(({ workArea }) => workArea);
  // A window may be stretched over several displays.
  const extent = (start: 'x' | 'y', size: 'width' | 'height') =>
    Math.max(...displays.map(({ bounds }) => bounds[start] + bounds[size])) - Math.min(...displays.map(({ bounds }) => bounds[start]));
  // The runtime refuses to open a window of an absurd size, and a fraction of a point.
  const between = (least: number, size: number, most: number) => Math.round(Math.max(least, Math.min(size, most)));
  const size = {
    width: between(WINDOW.minWidth, saved.width, extent('x', 'width')),
    height: between(WINDOW.minHeight, saved.height, extent('y', 'height')),
  };
  const { x, y } = saved;
  if (typeof x !== 'number' || typeof y !== 'number') return size;
  // Enough of the window must stand inside to take hold of it.
  const visible = areas.some(
    (area) => x + size.width > area.x + 80 && x < area.x + area.width - 80 && y >= area.y - 10 && y < area.y + area.height - 80,
  );
  return visible ? { ...size, x: Math.round(x), y: Math.round(y) } : size;
}

let settled = false;

/** From its first showing on, the window's state is the user's own. */
export function restoreMaximized(): void {
  settled = true;
  if (load().maximized) mainWindow()?.maximize();
}

/** Saves the window's place, and leaves alone what its present state doesn't tell. */
export function rememberBounds(): void {
  const window = mainWindow();
  // A minimised or full-screen window doesn't say whether it was maximised before, nor does one never shown.
  if (!window || !settled || window.isMinimized() || window.isFullScreen()) return;
  if (window.isMaximized()) save({ maximized: true });
  else save({ maximized: false, bounds: window.getBounds() });
}

import { screen } from 'electron';
import { WINDOW } from '../config';
import { mainWindow } from './main-window';
import { load, save } from '../store/settings';
import type { Bounds } from '../store/settings';

/** The window's last position and size, or only the size if no display shows that position any more. */
export function restoredBounds(): Bounds {
  const saved = load().bounds;
  if (typeof saved?.width !== 'number' || typeof saved.height !== 'number') return { width: WINDOW.width, height: WINDOW.height };
  const displays = screen.getAllDisplays();
  const areas = displays.map(({ workArea }) => workArea);
  // A window may be stretched over several displays.
  const extent = (start: 'x' | 'y', size: 'width' | 'height') =>
    Math.max(...displays.map(({ bounds }) => bounds[start] + bounds[size])) - Math.min(...displays.map(({ bounds }) => bounds[start]));
  // Electron refuses a window with an extreme size or with fractions of a pixel.
  const between = (least: number, size: number, most: number) => Math.round(Math.max(least, Math.min(size, most)));
  const size = {
    width: between(WINDOW.minWidth, saved.width, extent('x', 'width')),
    height: between(WINDOW.minHeight, saved.height, extent('y', 'height')),
  };
  const { x, y } = saved;
  if (typeof x !== 'number' || typeof y !== 'number') return size;
  // The user must be able to reach the window's title bar.
  const visible = areas.some(
    (area) => x + size.width > area.x + 80 && x < area.x + area.width - 80 && y >= area.y - 10 && y < area.y + area.height - 80,
  );
  return visible ? { ...size, x: Math.round(x), y: Math.round(y) } : size;
}

let settled = false;

/** Called when the window is first shown. From then on, changes of its state come from the user and are saved. */
export function restoreMaximized(): void {
  settled = true;
  if (load().maximized) mainWindow()?.maximize();
}

/** Saves the window's position, size and whether it is maximised, as far as its present state shows them. */
export function rememberBounds(): void {
  const window = mainWindow();
  // A minimised or full-screen window doesn't tell whether it was maximised before. Neither does one that was never shown.
  if (!window || !settled || window.isMinimized() || window.isFullScreen()) return;
  if (window.isMaximized()) save({ maximized: true });
  else save({ maximized: false, bounds: window.getBounds() });
}

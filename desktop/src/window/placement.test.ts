import type { BrowserWindow } from 'electron';
import { beforeEach, expect, test, vi } from 'vitest';
import type { Settings } from '../store/settings';

const state = vi.hoisted(() => ({ settings: {} as Settings }));
vi.mock('electron', () => ({
  screen: {
    getAllDisplays: () => [
      { bounds: { x: 0, y: 0, width: 1440, height: 900 }, workArea: { x: 0, y: 25, width: 1440, height: 875 } },
      { bounds: { x: 1440, y: 0, width: 1920, height: 1080 }, workArea: { x: 1440, y: 0, width: 1920, height: 1080 } },
    ],
  },
}));
vi.mock('../store/settings', () => ({
  load: () => state.settings,
  save: (changes: Partial<Settings>) => Object.assign(state.settings, changes),
}));

beforeEach(() => {
  vi.resetModules();
  state.settings = { bounds: null, maximized: false, welcomed: true };
});

test('the window’s position is restored if a display still shows it', async () => {
  const { restoredBounds } = await import('./placement');
  const size = { width: 900, height: 700 };
  const cases = [
    [null, { width: 1100, height: 760 }],
    [
      { width: '900', height: 700 },
      { width: 1100, height: 760 },
    ],
    [
      { x: 10, y: 30, width: 200, height: 100 },
      { x: 10, y: 30, width: 380, height: 560 },
    ],
    [{ ...size, x: 10 }, size],
    [
      { ...size, x: 2000, y: 100 },
      { ...size, x: 2000, y: 100 },
    ],
    // The top edge and 80 pixels of the width must be on a display.
    [
      { ...size, x: -819, y: 15 },
      { ...size, x: -819, y: 15 },
    ],
    [{ ...size, x: -820, y: 15 }, size],
    [{ ...size, x: 10, y: 14 }, size],
    [{ ...size, x: 3280, y: 0 }, size],
    [{ ...size, x: 2000, y: 1000 }, size],
    // Stretched over both displays.
    [
      { x: 10, y: 30, width: 3200, height: 800 },
      { x: 10, y: 30, width: 3200, height: 800 },
    ],
    [
      { x: 10.5, y: 30, width: 1e12, height: 1e12 },
      { x: 11, y: 30, width: 3360, height: 1080 },
    ],
  ];
  for (const [bounds, restored] of cases) {
    state.settings.bounds = bounds as Settings['bounds'];
    expect(restoredBounds(), JSON.stringify(bounds)).toEqual(restored);
  }
});

test('a window that was never shown, is minimised or in full screen keeps its saved position', async () => {
  const { rememberBounds, restoreMaximized } = await import('./placement');
  const { setMainWindow } = await import('./main-window');
  const now = { maximized: false, minimized: false, full: false };
  const bounds = { x: 1, y: 30, width: 800, height: 600 };
  setMainWindow({
    isDestroyed: () => false,
    isMaximized: () => now.maximized,
    isMinimized: () => now.minimized,
    isFullScreen: () => now.full,
    getBounds: () => bounds,
    maximize: () => (now.maximized = true),
  } as unknown as BrowserWindow);
  const saved = { bounds: { x: 5, y: 50, width: 900, height: 700 }, maximized: true, welcomed: true };
  state.settings = structuredClone(saved);

  // Started at login and quit from the tray.
  rememberBounds();
  expect(state.settings).toEqual(saved);

  restoreMaximized();
  rememberBounds();
  expect([now.maximized, state.settings]).toEqual([true, saved]);

  for (const hidden of [{ minimized: true }, { full: true }]) {
    Object.assign(now, { maximized: false, minimized: false, full: false }, hidden);
    rememberBounds();
    expect(state.settings).toEqual(saved);
  }

  Object.assign(now, { full: false });
  rememberBounds();
  expect(state.settings).toEqual({ ...saved, maximized: false, bounds });
});

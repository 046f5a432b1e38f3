// Keeps the shell's `BrowserWindow` and Chromium's visible window in sync, in both directions. Chromium sends no event when its window is
// moved, minimised or loses the focus, so its state is polled.
import { setTimeout as pause } from 'node:timers/promises';
import type { Bounds, WindowView } from './desk';
import type { WebContents } from './web-contents';

/** The members of `BrowserWindow` that are used here. */
interface ShellWindow {
  readonly webContents: WebContents;
  view(): WindowView;
  getNormalBounds(): Bounds;
  isMinimized(): boolean;
  isDestroyed(): boolean;
  focus(): void;
  blur(): void;
  minimize(): void;
  restore(): void;
  showInactive(): void;
  maximize(): void;
  setFullScreen(full: boolean): void;
  setBounds(bounds: Bounds): void;
}

const LOOK_MS = 100;
/** Window managers take their time. Without one, some changes never happen. */
const TRIES = 20;

type State = 'normal' | 'minimized' | 'maximized' | 'fullscreen';
interface Place {
  state: State;
  bounds: Bounds;
}
interface Sight extends Place {
  windowId: number;
}

const same = (one: Bounds, other: Bounds): boolean => (['x', 'y', 'width', 'height'] as const).every((side) => one[side] === other[side]);
const agree = (one: Place, other: Place): boolean =>
  one.state === other.state && (one.state !== 'normal' || same(one.bounds, other.bounds));

/** The state that the shell wants. There is no tray here, so a hidden window is minimised instead. */
function wanted(window: ShellWindow): Place {
  const { visible, minimized, fullScreen, maximized } = window.view();
  const bounds = window.getNormalBounds();
  return { state: !visible || minimized ? 'minimized' : fullScreen ? 'fullscreen' : maximized ? 'maximized' : 'normal', bounds };
}

async function look({ webContents }: ShellWindow): Promise<Sight> {
  type Found = { windowId: number; bounds: { left: number; top: number; width: number; height: number; windowState: State } };
  const { windowId, bounds } = await webContents.cdp<Found>('Browser.getWindowForTarget');
  const { left: x, top: y, width, height, windowState } = bounds;
  return { windowId, state: windowState, bounds: { x, y, width, height } };
}

/** Chromium can move a window, or change its state, only from the normal state. */
function stepsTowards({ state, bounds: { x: left, y: top, width, height } }: Place, now: Place): object[] {
  if (now.state !== 'normal') return [{ windowState: 'normal' }];
  return [{ left, top, width, height }, ...(state === 'normal' ? [] : [{ windowState: state }])];
}

/** Changes the visible window, and returns its state afterwards. */
async function updateVisibleWindow(window: ShellWindow, place: Place): Promise<Sight> {
  let now = await look(window);
  for (let tries = 0; tries < TRIES && !agree(now, place) && agree(place, wanted(window)); tries++) {
    for (const bounds of stepsTowards(place, now))
      await window.webContents.cdp('Browser.setWindowBounds', { windowId: now.windowId, bounds }).catch(() => {});
    await pause(LOOK_MS);
    now = await look(window);
  }
  return now;
}

function updateShellWindow(window: ShellWindow, { state, bounds }: Place): void {
  if (state === 'minimized') return window.minimize();
  if (window.isMinimized()) window.restore();
  window.showInactive();
  window.setFullScreen(state === 'fullscreen');
  if (state === 'maximized') window.maximize();
  if (state === 'normal') window.setBounds(bounds);
}

async function followPlace(window: ShellWindow): Promise<void> {
  let drawn = wanted(window);
  let seen = await updateVisibleWindow(window, drawn);
  for (;;) {
    await pause(LOOK_MS);
    const now = await look(window);
    if (!agree(drawn, wanted(window))) seen = await updateVisibleWindow(window, (drawn = wanted(window)));
    else if (!agree(now, seen)) {
      if (!agree(now, drawn)) updateShellWindow(window, now);
      drawn = seen = now;
    }
  }
}

async function followFocus(window: ShellWindow): Promise<void> {
  for (let before = true; ; await pause(LOOK_MS * 3)) {
    // Fails between two documents. The last value then stays.
    const focused: boolean = await window.webContents
      .cdp<{ result: { value: boolean } }>('Runtime.evaluate', { expression: 'document.hasFocus()' })
      .then(({ result }) => result.value)
      .catch(() => before);
    if (window.isDestroyed()) return;
    if (focused !== before) window[focused ? 'focus' : 'blur']();
    before = focused;
  }
}

/** Runs until the window is closed: the next call on it then throws. */
export function keepInStep(window: ShellWindow): void {
  window.webContents.attached.then(() => Promise.all([followPlace(window), followFocus(window)])).catch(() => {});
}

import type { BrowserWindow } from 'electron';
import { beforeEach, expect, test, vi } from 'vitest';
import type { BridgeDeps } from '../bridge/bridge-host';
import { setMainWindow } from './main-window';
import { endPill, pageUi } from './page-ui';

const desk = vi.hoisted(() => ({ log: [] as unknown[], pill: null as string | null, minimized: false, focused: true }));
const note =
  (name: string) =>
  (...values: unknown[]) =>
    void desk.log.push([name, ...values]);

vi.mock('electron', () => ({ Menu: { setApplicationMenu: () => desk.log.push('menu') } }));
vi.mock('./menus', () => ({ applicationMenu: () => null }));
vi.mock('./tray', () => ({ refreshTray: () => desk.log.push('tray'), showUnreadInTray: () => {} }));
vi.mock('./unread', () => ({ showUnread: (_: unknown, unread: unknown) => desk.log.push(unread) }));
vi.mock('./pill', () => ({
  pillMode: () => desk.pill,
  showPill(mode: string, texts?: unknown) {
    desk.pill = mode;
    desk.log.push(texts ? [mode, texts] : mode);
  },
  hidePill() {
    desk.pill = null;
    desk.log.push('no pill');
  },
}));

const window = {
  isDestroyed: () => false,
  isVisible: () => true,
  isMinimized: () => desk.minimized,
  isFocused: () => desk.focused,
  flashFrame: note('flash'),
  minimize() {
    desk.minimized = true;
  },
  restore() {
    desk.minimized = false;
  },
} as unknown as BrowserWindow;

let ui: BridgeDeps['ui'];
beforeEach(() => {
  Object.assign(desk, { log: [], pill: null, minimized: false, focused: true });
  setMainWindow(window);
  ui = pageUi(window);
});

test('the unread count is limited, and the taskbar button flashes when it grows', () => {
  for (const count of ['3', Number.NaN, Number.POSITIVE_INFINITY, 3.9, 1_000_000, -5]) ui.setUnread(count);
  expect(desk.log).toEqual([{ count: 3, label: '3' }, { count: 99_999, label: '99+' }, null]);
  desk.log = [];
  desk.focused = false;
  for (const count of [2, 1, 1]) ui.setUnread(count);
  expect(desk.log.filter(Array.isArray)).toEqual([['flash', true]]);
});

test('the menus are built again only if the language changes', () => {
  for (const locale of ['uk-UA', 'en', null, 'uk', 'uk', 'en']) ui.setLocale(locale);
  expect(desk.log).toEqual(['menu', 'tray', 'menu', 'tray']);
});

test('the call panel shows an incoming call only while our window has no focus', () => {
  ui.ringing({ name: 'Ann', video: false });
  expect(desk.pill).toBeNull();
  desk.focused = false;
  ui.ringing({ name: 'x'.repeat(100), video: true });
  ui.ringing(null);
  ui.ringing({});
  expect(desk.log).toEqual([
    ['ring', { title: 'x'.repeat(80), text: 'Incoming video call' }],
    'no pill',
    ['ring', { title: 'Tessarine', text: 'Incoming call' }],
  ]);
});

test('a screen share minimises the window until it ends or the page is closed', () => {
  ui.sharing(true);
  ui.ringing(null);
  expect([desk.pill, desk.minimized]).toEqual(['share', true]);
  ui.sharing('yes');
  expect([desk.pill, desk.minimized]).toEqual([null, false]);

  ui.sharing(true);
  endPill(window);
  expect([desk.pill, desk.minimized]).toEqual([null, false]);

  // When the page is closed during an incoming call, a minimised window stays minimised.
  window.minimize();
  ui.ringing({ name: 'Ann' });
  endPill(window);
  expect([desk.pill, desk.minimized]).toEqual([null, true]);
});

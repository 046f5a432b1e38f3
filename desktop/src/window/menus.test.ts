import type { BrowserWindow, ContextMenuParams, MenuItemConstructorOptions } from 'electron';
import { expect, test, vi } from 'vitest';
import { applicationMenu, showContextMenu } from './menus';

const shown = vi.hoisted(() => ({ menus: [] as MenuItemConstructorOptions[][], copied: '' }));
const reload = vi.hoisted(() => ({ steps: [] as string[], end: () => {} }));
vi.mock('electron', () => ({
  app: { isPackaged: true },
  Menu: { buildFromTemplate: (items: MenuItemConstructorOptions[]) => ({ items, popup: () => shown.menus.push(items) }) },
  clipboard: { writeText: (text: string) => (shown.copied = text) },
}));

vi.mock('../updates/updater', () => ({}));
vi.mock('./main-window', () => ({ loadCurrentOrApp: () => reload.steps.push('load') }));
vi.mock('../bridge/page-closing', () => ({ announceClose: async () => reload.steps.push('leave') > 0 }));
vi.mock('../bridge/network-idle', () => ({
  networkIdle: () => new Promise<void>((done) => (reload.end = done)),
}));

test('the page reloads after its requests are sent, and only once for several key presses', async () => {
  const menus = applicationMenu().items as unknown as { label: string; submenu: MenuItemConstructorOptions[] }[];
  const press = () =>
    menus.flatMap(({ submenu }) => submenu).find(({ label }) => label === 'Reload')!.click!({} as never, undefined, {} as never);
  const settle = () => new Promise(setImmediate);
  for (const times of [1, 2]) {
    press();
    press();
    await settle();
    expect(reload.steps.splice(0), `${times}`).toEqual(['leave']);
    press();
    reload.end();
    await settle();
    expect(reload.steps.splice(0)).toEqual(['load']);
  }
});

/** The labels of the context menu, with disabled ones in brackets. */
function menuAt(spot: Partial<ContextMenuParams>) {
  shown.menus = [];
  const nothing = { isEditable: false, selectionText: '', linkURL: '', dictionarySuggestions: [] };
  showContextMenu({} as BrowserWindow, { ...nothing, ...spot } as ContextMenuParams);
  return shown.menus[0]?.map(({ label = '-', enabled = true }) => (enabled ? label : `(${label})`));
}

test('the context menu has the items that fit the clicked place', () => {
  const editFlags = { canCut: false, canCopy: false, canPaste: true, canSelectAll: true } as ContextMenuParams['editFlags'];
  const words = ['one', 'two', 'three', 'four', 'five', 'six'];
  const editing = ['(Cut)', '(Copy)', 'Paste', 'Select all'];
  expect(menuAt({ isEditable: true, editFlags, dictionarySuggestions: words })).toEqual([...words.slice(0, 5), '-', ...editing]);
  expect(menuAt({ isEditable: true, editFlags })).toEqual(editing);
  expect(menuAt({ selectionText: ' \n' })).toBeUndefined();
  expect(menuAt({ linkURL: 'javascript:alert(1)' })).toBeUndefined();
  expect(menuAt({ selectionText: 'text', linkURL: 'https://example.com/' })).toEqual(['Copy', 'Copy link address']);
  shown.menus[0]?.[1]?.click?.({} as never, undefined, {} as never);
  expect(shown.copied).toBe('https://example.com/');
});

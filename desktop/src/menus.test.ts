import type { BrowserWindow, ContextMenuParams, MenuItemConstructorOptions } from 'electron';
import { expect, test, vi } from 'vitest';
import { showContextMenu } from './menus';

const shown = vi.hoisted(() => ({ menus: [] as MenuItemConstructorOptions[][], copied: '' }));
vi.mock('electron', () => ({
  Menu: { buildFromTemplate: (items: MenuItemConstructorOptions[]) => ({ popup: () => shown.menus.push(items) }) },
  clipboard: { writeText: (text: string) => (shown.copied = text) },
}));

/** The labels of the menu at a spot; greyed ones in brackets. */
function menuAt(spot: Partial<ContextMenuParams>) {
  shown.menus = [];
  const nothing = { isEditable: false, selectionText: '', linkURL: '', dictionarySuggestions: [] };
  showContextMenu({} as BrowserWindow, { ...nothing, ...spot } as ContextMenuParams);
  return shown.menus[0]?.map(({ label = '-', enabled = true }) => (enabled ? label : `(${label})`));
}

test('a right click offers what can be done at that spot', () => {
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

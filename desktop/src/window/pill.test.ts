import { EventEmitter } from 'node:events';
import { ipcMain } from 'electron';
import { beforeEach, expect, test, vi } from 'vitest';
import { attachPill, hidePill, pillMode, showPill } from './pill';

class Panel extends EventEmitter {
  static made: Panel[] = [];
  webContents = {};
  destroyed = false;
  query: Record<string, string> = {};
  constructor(readonly options: object) {
    super();
    Panel.made.push(this);
  }
  isDestroyed = () => this.destroyed;
  /** The event "closed" comes later. */
  close = () => void (this.destroyed = true);
  loadFile = async (_: string, { query }: { query: Record<string, string> }) => void (this.query = query);
  showInactive = vi.fn();
  setAlwaysOnTop = vi.fn();
  setVisibleOnAllWorkspaces = vi.fn();
  setContentProtection = vi.fn();
}

vi.mock('electron', async () => ({
  ipcMain: new (await import('node:events')).EventEmitter(),
  screen: { getPrimaryDisplay: () => ({ workArea: { x: 101, y: 25, width: 1000, height: 700 } }) },
  BrowserWindow: function (options: object) {
    return new Panel(options);
  },
}));

const done: string[] = [];
attachPill({ sendToPage: (_, action) => void done.push(action), showWindow: () => void done.push('window') });
const press = (what: unknown, sender: object = Panel.made.at(-1)!.webContents) => {
  done.length = 0;
  ipcMain.emit('pill', { sender }, what);
  return [...done, pillMode()];
};
beforeEach(() => {
  hidePill();
  Panel.made = [];
});

test('the panel’s buttons have their effects, and other senders are ignored', () => {
  const cases = [
    ['share', 'back', ['window', 'share']],
    ['share', 'answer', ['window', 'share']],
    ['share', 'stop', ['stop-sharing', 'window', null]],
    ['ring', 'stop', ['decline-call', null]],
    ['ring', 'answer', ['answer-call', 'window', null]],
    ['ring', 'back', ['window', 'ring']],
  ] as const;
  for (const [mode, what, effect] of cases) {
    hidePill();
    showPill(mode);
    expect(press(what, {})).toEqual([mode]);
    expect([mode, what, press(what)]).toEqual([mode, what, effect]);
  }
  hidePill();
  expect(press('stop')).toEqual([null]);
});

test('there is one panel at a time: the same mode keeps it, another one replaces it', () => {
  showPill('ring', { title: 'Ann', text: 'Incoming call' });
  showPill('ring', { title: 'Bob', text: 'Incoming call' });
  expect(Panel.made.map(({ query }) => query['title'])).toEqual(['Ann']);
  expect(Panel.made[0]!.options).toMatchObject({ x: 391, y: 37, width: 420, height: 60, focusable: false });
  showPill('share');
  Panel.made[0]!.emit('closed');
  expect([pillMode(), Panel.made.map(({ destroyed }) => destroyed)]).toEqual(['share', [true, false]]);
  Panel.made[1]!.emit('closed');
  expect(pillMode()).toBeNull();
});

test('a name cut in the middle of an emoji still fits into the panel’s URL', () => {
  showPill('ring', { title: 'Оля 🌻🌻'.slice(0, -1), text: 'Incoming call' });
  expect(Panel.made[0]!.query['title']).toBe('Оля 🌻');
});

import { EventEmitter } from 'node:events';
import type { BrowserWindow } from 'electron';
import { afterEach, expect, test, vi } from 'vitest';
import { createNotifier } from './notify';

class Notice extends EventEmitter {
  static made: Notice[] = [];
  static supported = true;
  static isSupported = () => Notice.supported;
  shown = 0;
  closed = 0;
  constructor(readonly options: { title: string; body: string; silent: boolean }) {
    super();
    Notice.made.push(this);
  }
  show = () => void this.shown++;
  /** The event "close" comes later. */
  close = () => void this.closed++;
}

const done: unknown[] = [];
const note =
  (name: string) =>
  (...values: unknown[]) =>
    void done.push([name, ...values]);
const window = {
  isDestroyed: () => false,
  isMinimized: () => true,
  restore: note('restore'),
  show: note('show'),
  focus: note('focus'),
  webContents: { send: note('send') },
} as unknown as BrowserWindow;
const state = () => Notice.made.map(({ shown, closed }) => [shown, closed]);

afterEach(() => {
  Notice.made = [];
  Notice.supported = true;
  done.length = 0;
});

test('a notification replaces the earlier one with its id', () => {
  const { show, dismiss, dismissAll } = createNotifier(Notice, () => null);
  for (const id of ['a', 'b', 'a', 'c']) show({ id, title: id, body: '' });
  Notice.made[0]!.emit('close');
  expect(state()).toEqual([
    [1, 1],
    [1, 0],
    [1, 0],
    [1, 0],
  ]);
  dismiss('b');
  dismissAll();
  dismissAll();
  expect(Notice.made.map(({ closed }) => closed)).toEqual([1, 1, 1, 1]);
});

test('a notification that moved to the Action Center can still be removed; one that the user closed is forgotten', () => {
  const { show, dismissAll } = createNotifier(Notice, () => null);
  for (const reason of ['timedOut', 'userCanceled']) {
    show({ id: reason, title: 'Ann', body: 'private words' });
    Notice.made.at(-1)!.emit('close', { reason });
  }
  dismissAll();
  expect(Notice.made.map(({ closed }) => closed)).toEqual([1, 0]);
});

test('a click on a notification shows the window and is reported to the page', () => {
  let current: BrowserWindow | null = window;
  const { show, onClick } = createNotifier(Notice, () => current);
  const remove = onClick(note('listener'));
  const data = { tg_account: 'a', tg_chat: 5 };
  show({ id: 'n', title: 't', body: '', data });
  Notice.made[0]!.emit('click');
  expect(done).toEqual([['restore'], ['show'], ['focus'], ['send', 'notify:click', 'n', data], ['listener', 'n', data]]);
  done.length = 0;
  current = null;
  Notice.made[0]!.emit('click');
  remove();
  Notice.made[0]!.emit('click');
  expect(done).toEqual([['listener', 'n', data]]);
});

test('a notification has a short title and text, and is silent by default', () => {
  const { show } = createNotifier(Notice, () => null);
  const cases: [object, object][] = [
    [
      { title: 'a'.repeat(500), body: 'b'.repeat(500), silent: false },
      { title: 'a'.repeat(120), body: 'b'.repeat(240), silent: false },
    ],
    [{ title: '' }, { title: 'Tessarine', body: '', silent: true }],
    [
      { title: 5, body: `${'a'.repeat(239)}😀`, silent: 0 },
      { title: '5', body: 'a'.repeat(239), silent: true },
    ],
  ];
  for (const [asked] of cases) show(asked as never);
  expect(Notice.made.map(({ options }) => options)).toEqual(cases.map(([, shown]) => shown));
  expect(() => show(null as never)).toThrow();
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  Notice.supported = false;
  show({ id: 'x', title: 'x', body: 'x' });
  expect([Notice.made.length, log.mock.calls]).toEqual([3, [['notifications are not supported here']]]);
  log.mockRestore();
});

import { EventEmitter } from 'node:events';
import type { BrowserWindow, MessageBoxOptions } from 'electron';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ask, createExternalOpener, parentFor } from './dialogs';

const box = vi.hoisted(() => vi.fn<(options: MessageBoxOptions) => Promise<{ response: number }>>());
vi.mock('electron', () => ({ dialog: { showMessageBox: box } }));

const remove = { text: 'Delete', style: 'destructive' };
const cancel = { text: 'Cancel', style: 'cancel' };

test('closing an alert never deletes anything', async () => {
  const cases = [
    [[remove, { text: 'Keep' }, cancel], 2, 1],
    [[{ text: 'A' }, { text: 'B' }], 1, 0],
    [[{ text: 'Keep' }, remove], 0, 0],
    [[remove], 0, 0],
    [[{ text: 'A', style: 'odd' }, remove, remove], 0, 0],
  ] as const;
  // There is no button 7: the dialog was closed in another way.
  box.mockResolvedValue({ response: 7 });
  for (const [buttons, closed, chosen] of cases) {
    expect(await ask(null, { title: 'Sure?', buttons })).toBe(closed);
    expect(box).toHaveBeenLastCalledWith(expect.objectContaining({ cancelId: closed, defaultId: chosen }));
  }
});

test('an alert is shown with texts of limited length, and returns the pressed button', async () => {
  box.mockResolvedValue({ response: 1 });
  const shown = () => box.mock.lastCall![0];
  expect(await ask(null, { title: 'x'.repeat(300), message: 'y'.repeat(3000), buttons: Array(14).fill({ text: 'z'.repeat(200) }) })).toBe(
    1,
  );
  expect([shown().message.length, shown().detail?.length, shown().buttons?.map((text) => text.length)]).toEqual([
    200,
    2000,
    Array(8).fill(100),
  ]);

  expect(await ask(null, { buttons: [null, 5, { text: 5 }] })).toBe(0);
  expect(shown()).toEqual({ type: 'none', message: '', buttons: ['OK'], cancelId: 0, defaultId: 0, noLink: true });
  await expect(ask(null, 'title')).rejects.toThrow();
});

test('a link asks before it leaves the app, one question at a time', async () => {
  const asked: string[] = [];
  const opened: string[] = [];
  let answer = (_: boolean | Error) => {};
  const leave = createExternalOpener({
    confirm: (host) =>
      new Promise((resolve, reject) => {
        asked.push(host);
        answer = (said) => (said instanceof Error ? reject(said) : resolve(said));
      }),
    open: (url) => opened.push(url),
  });

  for (const url of ['javascript:alert(1)', 'file:///x', 'smb://host/x', 'nope']) await leave(url);
  expect(asked).toEqual([]);

  const first = leave('https://example.com:8443/a?b=c');
  await leave('https://second.example/');
  answer(true);
  await first;
  for (const [url, said] of [
    ['mailto:ann@example.com', false],
    ['tel:+38044', new Error('no window')],
    ['http://example.com', true],
  ] as const) {
    const question = leave(url);
    answer(said);
    await question;
  }
  expect(asked).toEqual(['example.com:8443', 'ann@example.com', '+38044', 'example.com']);
  expect(opened).toEqual(['https://example.com:8443/a?b=c', 'http://example.com/']);
});

test('a dialog has no parent while the window is hidden; on macOS it waits for the window', async () => {
  const { platform } = process;
  const on = (value: string) => Object.defineProperty(process, 'platform', { value });
  onTestFinished(() => void on(platform));
  const window = Object.assign(new EventEmitter(), { isVisible: () => false }) as unknown as BrowserWindow;
  on('win32');
  expect(await parentFor(window)).toBe(null);
  on('darwin');
  for (const event of ['show', 'restore']) {
    const waiting = parentFor(window);
    expect(await Promise.race([waiting, new Promise((done) => setImmediate(done, 'still waits'))])).toBe('still waits');
    window.emit(event as 'show');
    expect(await waiting).toBe(window);
  }
});

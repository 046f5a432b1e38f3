import { inflateSync } from 'node:zlib';
import type { BrowserWindow } from 'electron';
import { afterEach, expect, test, vi } from 'vitest';
import { badgePng } from './badge';
import { showUnread } from './unread';

vi.mock('electron', () => ({
  nativeImage: {
    createEmpty: () => {
      const forms: unknown[] = [];
      return { forms, addRepresentation: (form: unknown) => forms.push(form) };
    },
  },
}));

const platform = Object.getOwnPropertyDescriptor(process, 'platform')!;
afterEach(() => void Object.defineProperty(process, 'platform', platform));

function pixels(label: string, size: number) {
  const rows = inflateSync(badgePng(label, size).subarray(41, -16));
  return (x: number, y: number) => rows.readUInt32BE(y * (size * 4 + 1) + 1 + x * 4);
}

test('the badge on the taskbar button has two sizes, and is drawn only once', () => {
  Object.defineProperty(process, 'platform', { ...platform, value: 'win32' });
  const setOverlayIcon = vi.fn();
  for (const unread of [{ count: 100, label: '99+' }, null, { count: 5000, label: '99+' }])
    showUnread({ setOverlayIcon } as unknown as BrowserWindow, unread);
  const [first, none, again] = setOverlayIcon.mock.calls;
  const forms = [1, 2].map((scaleFactor) => ({ scaleFactor, buffer: badgePng('99+', 16 * scaleFactor) }));
  expect([first, none]).toMatchObject([
    [{ forms }, '99+ unread'],
    [null, ''],
  ]);
  expect(again![0]).toBe(first![0]);
});

test('the badge has a soft edge, and its characters are centred', () => {
  const disc = pixels('', 16);
  expect([disc(0, 0), disc(1, 1), disc(2, 1), disc(3, 1), disc(2, 2), disc(0, 8), disc(8, 8)]).toEqual(
    [0, 0, 16, 143, 207, 255, 255].map((alpha) => 0xe5393500 + alpha),
  );
  // Left, top, width and height of the white characters.
  const layouts = [
    ['8', 16, [5, 3, 6, 10]],
    ['88', 16, [5, 6, 7, 5]],
    ['888', 16, [3, 6, 11, 5]],
    ['8', 32, [10, 6, 12, 20]],
    ['88', 32, [9, 11, 14, 10]],
    ['888', 32, [5, 11, 22, 10]],
  ] as const;
  for (const [label, size, box] of layouts) {
    const pixel = pixels(label, size);
    const all = [...Array(size).keys()];
    const columns = all.filter((x) => all.some((y) => pixel(x, y) === 0xffffffff));
    const rows = all.filter((y) => all.some((x) => pixel(x, y) === 0xffffffff));
    expect([columns[0], rows[0], columns.at(-1)! - columns[0]! + 1, rows.length], `${label} at ${size}`).toEqual(box);
  }
});

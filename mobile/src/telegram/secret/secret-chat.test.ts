import { expect, test, vi } from 'vitest';
import type { TdClient } from '../../tg-core';
import { keyGrid } from './key-picture';
import { SECRET_TIMERS, setTimer, timerLabel } from './secret-chat';

const base64 = (...bytes: number[]) => btoa(String.fromCharCode(...bytes));

test('the key grid shows the first 16 bytes, the lowest bits of each byte first', () => {
  const bytes = Array.from({ length: 36 }, (_, at) => (at === 0 ? 0xe4 : at));
  const grid = keyGrid(base64(...bytes));
  expect(grid.map((row) => row.join(''))).toEqual([
    '01231000',
    '20003000',
    '01001100',
    '21003100',
    '02001200',
    '22003200',
    '03001300',
    '23003300',
  ]);
  expect(keyGrid(base64(...bytes.slice(0, 16)))).toEqual(grid);
  expect(keyGrid('').flat()).toEqual(Array(64).fill(0));
});

test('only the timers that Telegram supports can be set, but any timer has a label', async () => {
  const invoke = vi.fn(async () => ({}));
  const client = { invoke } as unknown as TdClient;
  await expect(setTimer(client, 5, 120)).rejects.toThrow('Unsupported self-destruct timer 120');
  expect(invoke).not.toHaveBeenCalled();
  expect([...SECRET_TIMERS, 7200].map(timerLabel).join(', ')).toBe(
    'Off, 1 s, 2 s, 3 s, 4 s, 5 s, 10 s, 15 s, 30 s, 1 min, 1 hour, 1 day, 1 week, 7200 s',
  );
});

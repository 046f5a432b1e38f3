import { expect, test } from 'vitest';
import { decodeWaveform } from './waveform';

test('levels of five bits are read across byte boundaries', () => {
  const packed = (...bytes: number[]) => btoa(String.fromCharCode(...bytes));
  const cases: [string, number, number[]][] = [
    [packed(0x1f, 0), 4, [1, 1, 0, 0]],
    [packed(0xff, 0x7f), 3, [1, 1, 1]],
    [packed(0, 0x7c), 3, [0, 0, 1]],
    ['', 2, [0.2, 0.2]],
    ['%', 2, [0.2, 0.2]],
  ];
  for (const [waveform, count, levels] of cases) expect(decodeWaveform(waveform, count)).toEqual(levels);
});

import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { clearCopied, copyForAMinute } from './clipboard';

const system = vi.hoisted(() => ({ text: '', busy: false }));
vi.mock('electron', () => ({
  clipboard: {
    writeText: async (text: string) => void (system.text = text.replaceAll('\n', '\r\n')),
    readText: () => (system.busy ? Promise.reject(new Error('busy')) : Promise.resolve(system.text)),
    clear: () => void (system.text = ''),
  },
}));

beforeEach(() => {
  vi.useFakeTimers();
  Object.assign(system, { text: '', busy: false });
});
afterEach(() => void vi.useRealTimers());

async function after(ms: number): Promise<string> {
  await vi.advanceTimersByTimeAsync(ms);
  return system.text;
}

test('a copied secret is cleared a minute after it was last copied', async () => {
  await copyForAMinute('two\nlines');
  await after(30_000);
  await copyForAMinute('two\nlines');
  expect([await after(59_999), await after(1)]).toEqual(['two\r\nlines', '']);
});

test('a text that was copied later is kept', async () => {
  await copyForAMinute('first');
  await after(30_000);
  await copyForAMinute('second');
  expect(await after(30_000)).toBe('second');
  system.text = 'the user’s own';
  await copyForAMinute({ text: 'no text' });
  expect(await after(60_000)).toBe('the user’s own');
});

test('a quit clears the secret at once, and doesn’t wait for a clipboard that can’t be read', async () => {
  const cases: [Partial<typeof system>, string][] = [
    [{}, ''],
    [{ text: 'the user’s own' }, 'the user’s own'],
    [{ busy: true }, 'secret'],
  ];
  for (const [meanwhile, left] of cases) {
    await copyForAMinute('secret');
    Object.assign(system, meanwhile);
    await clearCopied();
    expect([system.text, vi.getTimerCount()]).toEqual([left, 0]);
  }
});

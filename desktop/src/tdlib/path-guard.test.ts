import { realpathSync } from 'node:fs';
import type * as paths from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { createPathGuard } from './path-guard';

vi.mock('node:path', async (original) => {
  const { win32 } = await original<typeof paths>();
  return { ...win32, default: win32 };
});
const platform = Object.getOwnPropertyDescriptor(process, 'platform')!;
beforeAll(() => void Object.defineProperty(process, 'platform', { ...platform, value: 'win32' }));
afterAll(() => void Object.defineProperty(process, 'platform', platform));

test('on Windows, a path on an unknown network share, or one that is too long, is refused without a look-up', () => {
  const asked = vi.spyOn(realpathSync, 'native').mockImplementation((name) => String(name).replace('H:', '\\\\home.example\\marcus'));
  const guard = createPathGuard({ dataRoot: 'H:\\app\\telegram', openedRoot: 'C:\\app\\opened' });
  guard.allow(['\\\\files.example\\team\\plan.pdf'], 60_000);
  const read = {
    'C:\\app\\opened\\a': true,
    '\\\\home.example\\marcus\\app\\telegram\\b': true,
    '\\\\files.example\\team\\plan.pdf': true,
    '\\\\files.example\\team\\other.pdf': false,
  };
  for (const [path, may] of Object.entries(read)) expect(guard.readable(path), path).toBe(may);

  asked.mockClear();
  for (const path of [
    '\\\\evil.example\\share\\x',
    '//evil.example/share/x',
    '\\\\?\\UNC\\evil.example\\share\\x',
    `C:\\${'far\\'.repeat(40_000)}x`,
  ])
    expect([guard.readable(path), guard.inData(path)], path.slice(0, 40)).toEqual([false, false]);
  expect(asked.mock.calls.flat().filter((path) => /evil|far/.test(String(path)))).toEqual([]);
});

import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { CONTRAST_PAIRS, contrastRatio } from './contrast';
import { palettes } from './tokens';

const load = async (stored: string | null | Error) => {
  vi.resetModules();
  const kept = new Map(typeof stored === 'string' ? [['tsr.theme', stored]] : []);
  const guarded = <T>(action: () => T) => {
    if (stored instanceof Error) throw stored;
    return action();
  };
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => guarded(() => kept.get(key) ?? null),
    setItem: (key: string, value: string) => guarded(() => kept.set(key, value)),
  });
  return { kept, ...(await import('./theme')) };
};
beforeEach(() => vi.stubGlobal('matchMedia', () => ({ matches: true })));
afterEach(() => vi.unstubAllGlobals());

test('every text colour is readable on what it stands on, in both themes', () => {
  expect(contrastRatio('#FFFFFF', '#000000')).toBeCloseTo(21);
  expect(CONTRAST_PAIRS).toHaveLength(34);
  const faint = Object.entries(palettes).flatMap(([scheme, colors]) =>
    CONTRAST_PAIRS.filter(([front, back]) => contrastRatio(colors[front], colors[back]) < 4.5).map((pair) => [scheme, ...pair]),
  );
  expect(faint).toEqual([]);
});

test('a stored choice is taken only as it was written; a storage that fails leaves the system in charge', async () => {
  for (const [stored, choice] of [
    ['light', 'light'],
    ['Dark', 'system'],
    ['', 'system'],
    [null, 'system'],
    [new Error('denied'), 'system'],
  ] as const) {
    const { themeChoice, setThemeChoice, kept } = await load(stored);
    expect(themeChoice.get()).toBe(choice);
    setThemeChoice('dark');
    expect(themeChoice.get()).toBe('dark');
    if (!(stored instanceof Error)) expect(kept.get('tsr.theme')).toBe('dark');
  }
});

test('the choice beats the system, and a system that says nothing is dark', async () => {
  const { schemeOf } = await load(null);
  for (const [choice, system, scheme] of [
    ['system', 'light', 'light'],
    ['system', 'dark', 'dark'],
    ['system', null, 'dark'],
    ['light', 'dark', 'light'],
    ['dark', 'light', 'dark'],
  ] as const)
    expect(schemeOf(choice, system)).toBe(scheme);
});

test('less motion turns durations off', async () => {
  const { webTransition } = await load(null);
  const system = { matches: true };
  vi.stubGlobal('matchMedia', () => system);
  expect(webTransition('opacity', 150)).toEqual({ transitionProperty: 'opacity', transitionDuration: '0ms' });
  system.matches = false;
  expect(webTransition('opacity', 150).transitionDuration).toBe('150ms');
});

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

test('every text colour has enough contrast on its background, in both themes', () => {
  expect(contrastRatio('#FFFFFF', '#000000')).toBeCloseTo(21);
  expect(CONTRAST_PAIRS).toHaveLength(34);
  const faint = Object.entries(palettes).flatMap(([scheme, colors]) =>
    CONTRAST_PAIRS.filter(([front, back]) => contrastRatio(colors[front], colors[back]) < 4.5).map((pair) => [scheme, ...pair]),
  );
  expect(faint).toEqual([]);
});

test('an invalid stored theme or a failing storage falls back to the system theme', async () => {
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

test('the chosen theme overrides the system, and an unknown system theme counts as dark', async () => {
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

test('reduced motion turns off transitions', async () => {
  const { webTransition } = await load(null);
  const system = { matches: true };
  vi.stubGlobal('matchMedia', () => system);
  expect(webTransition('opacity', 150)).toEqual({ transitionProperty: 'opacity', transitionDuration: '0ms' });
  system.matches = false;
  expect(webTransition('opacity', 150).transitionDuration).toBe('150ms');
});

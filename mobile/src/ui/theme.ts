import { createContext, use, type CSSProperties } from 'react';
import { createStore, type Store } from '../core/store';
import { MOTION, palettes, type ColorKey, type ColorScheme } from './tokens';
import { useStore } from './use-store';

export type { ColorScheme } from './tokens';
export type ThemeChoice = 'system' | ColorScheme;
type Alias = 'background' | 'surface' | 'border' | 'bubbleMine' | 'bubbleTheirs';
export type Palette = Readonly<Record<ColorKey | Alias, string>>;

const STORED = 'tsr.theme';

export const parseThemeChoice = (value: unknown): ThemeChoice | null =>
  value === 'system' || value === 'light' || value === 'dark' ? value : null;

export function initialThemeChoice(): ThemeChoice {
  try {
    return parseThemeChoice(localStorage.getItem(STORED)) ?? 'system';
  } catch {
    return 'system';
  }
}

export const themeChoice = createStore<ThemeChoice>(initialThemeChoice());

export function setThemeChoice(choice: ThemeChoice): void {
  themeChoice.set(choice);
  try {
    localStorage.setItem(STORED, choice);
  } catch {
    // The choice still holds for this run.
  }
}

/** A system that reports nothing counts as dark. */
export const schemeOf = (choice: ThemeChoice, system: string | null | undefined): ColorScheme =>
  choice === 'system' ? (system === 'light' ? 'light' : 'dark') : choice;

const built = new Map<ColorScheme, Palette>();

/** Always the same object for a scheme, so that views can compare it. */
export function colorsOf(scheme: ColorScheme): Palette {
  const known = built.get(scheme);
  if (known) return known;
  const own = palettes[scheme];
  const palette = {
    ...own,
    background: own.panel,
    surface: own.panel2,
    border: own.line,
    bubbleMine: own.bubbleOut,
    bubbleTheirs: own.bubbleIn,
  };
  built.set(scheme, palette);
  return palette;
}

const LIGHT = '(prefers-color-scheme: light)';
const readSystem = (): ColorScheme => (matchMedia(LIGHT).matches ? 'light' : 'dark');

/** One for the whole page: every view asks for its colours, and each question costs the browser a look at all styles. */
let system: { scheme: Store<ColorScheme>; watched: MediaQueryList } | null = null;

function systemScheme(): Store<ColorScheme> {
  if (!system) {
    const scheme = createStore(readSystem());
    // Nobody reads this one: once read after a change, it takes the change for old news and tells nobody.
    const watched = matchMedia(LIGHT);
    watched.addEventListener('change', () => scheme.set(readSystem()));
    system = { scheme, watched };
  }
  return system.scheme;
}

export const useThemeChoice = (): ThemeChoice => useStore(themeChoice);

/** The scheme in force; follows both the user's choice and the system while the page runs. */
export const useScheme = (): ColorScheme => schemeOf(useThemeChoice(), useStore(systemScheme()));

/** Whether what is drawn stands on the fill of an own message, where the usual muted text has too little contrast. */
export const OnOwnBubble = createContext(false);

const onOwnBubble = new Map<Palette, Palette>();

/** The colours in force. */
export function useTheme(): Palette {
  const palette = colorsOf(useScheme());
  if (!use(OnOwnBubble)) return palette;
  const own = onOwnBubble.get(palette) ?? { ...palette, muted: palette.metaOut };
  onOwnBubble.set(palette, own);
  return own;
}

/** The scheme's colours as style variables, for the global style sheet: `bubbleIn` is "--bubble-in". */
export const cssVariables = (scheme: ColorScheme): Record<string, string> =>
  Object.fromEntries(
    Object.entries(palettes[scheme]).map(([key, colour]) => [`--${key.replace(/[A-Z]/g, (c) => `-${c.toLowerCase()}`)}`, colour]),
  );

let reducedMotion: MediaQueryList | undefined;

export function prefersReducedMotion(): boolean {
  try {
    reducedMotion ??= matchMedia('(prefers-reduced-motion: reduce)');
    return reducedMotion.matches;
  } catch {
    return false;
  }
}

export const motionMs = (ms: number, reduce = prefersReducedMotion()): number => (reduce ? 0 : ms);

/** For what lies over the title bar, which would take every press on it. */
export const overTitleBar = { WebkitAppRegion: 'no-drag' } as CSSProperties;

/** Style of a transition of one property, at once for people who want less motion. */
export const webTransition = (property: string, ms: number): CSSProperties => ({
  transitionProperty: property,
  transitionDuration: `${motionMs(ms)}ms`,
});

/** The keyboard's focus drawn inside the element, for rows whose container would clip an outer ring. */
export const focusRing = (focused: boolean, colour: string): CSSProperties =>
  focused ? { outlineStyle: 'solid', outlineWidth: 2, outlineColor: colour, outlineOffset: -2 } : {};

/** A fill that changes at once, as the colour of the text on it does. A background colour would fade, as it does under the pointer. */
export const instantFill = (colour: string): CSSProperties => ({ backgroundImage: `linear-gradient(${colour}, ${colour})` });

/** What every pressable row of a list begins with. */
export const rowStyle = (focused: boolean, accent: string): CSSProperties => ({
  ...webTransition('background-color', MOTION.hover),
  ...focusRing(focused, accent),
  flex: 'none',
  flexDirection: 'row',
  alignItems: 'center',
});

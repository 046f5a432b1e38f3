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
    // The choice isn't stored, but applies until the app quits.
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

/** One store for the whole page: every view reads its colours, and each media query makes the browser update all styles. */
let system: { scheme: Store<ColorScheme>; watched: MediaQueryList } | null = null;

function systemScheme(): Store<ColorScheme> {
  if (!system) {
    const scheme = createStore(readSystem());
    // Never read its `matches`: the browser would then take a change for known and fire no event.
    const watched = matchMedia(LIGHT);
    watched.addEventListener('change', () => scheme.set(readSystem()));
    system = { scheme, watched };
  }
  return system.scheme;
}

export const useThemeChoice = (): ThemeChoice => useStore(themeChoice);

/** The current colour scheme. Follows both the user's choice and the system. */
export const useScheme = (): ColorScheme => schemeOf(useThemeChoice(), useStore(systemScheme()));

/** Whether the content is inside one of the user's own bubbles, where the usual muted colour has too little contrast. */
export const OnOwnBubble = createContext(false);

const onOwnBubble = new Map<Palette, Palette>();

/** The colours of the current theme. */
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

/** For elements over the title bar, where a press would otherwise drag the window. */
export const overTitleBar = { WebkitAppRegion: 'no-drag' } as CSSProperties;

/** The style of a transition of one property. It is immediate for people who want less motion. */
export const webTransition = (property: string, ms: number): CSSProperties => ({
  transitionProperty: property,
  transitionDuration: `${motionMs(ms)}ms`,
});

/** The `:focus-visible` ring, drawn inside the element: the container of a row would clip an outer ring. */
export const focusRing = (focused: boolean, colour: string): CSSProperties =>
  focused ? { outlineStyle: 'solid', outlineWidth: 2, outlineColor: colour, outlineOffset: -2 } : {};

/** A background that changes at once, like the text colour on it. A `backgroundColor` would fade, as it does for hovering. */
export const instantFill = (colour: string): CSSProperties => ({ backgroundImage: `linear-gradient(${colour}, ${colour})` });

/** The base style of all pressable rows of a list. */
export const rowStyle = (focused: boolean, accent: string): CSSProperties => ({
  ...webTransition('background-color', MOTION.hover),
  ...focusRing(focused, accent),
  flex: 'none',
  flexDirection: 'row',
  alignItems: 'center',
});

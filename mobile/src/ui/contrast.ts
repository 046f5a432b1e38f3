import type { ColorKey } from './tokens';

const over = (fronts: ColorKey[], backs: ColorKey[]) => fronts.flatMap((front) => backs.map((back) => [front, back] as const));

/** Pairs of a text colour and its background. Each has a contrast of at least 4.5 to 1 in both palettes. */
export const CONTRAST_PAIRS: readonly (readonly [ColorKey, ColorKey])[] = [
  ...over(['text', 'muted', 'accentText', 'onlineText', 'danger'], ['bg', 'panel', 'panel2', 'hover', 'bubbleIn']),
  ...over(['text', 'metaOut', 'accentText'], ['bubbleOut']),
  ...over(['onAccent'], ['accentFill', 'selected', 'dangerFill']),
  ['onBadgeMuted', 'badgeMuted'],
  ['titleBarText', 'titleBar'],
  ['text', 'titleBar'],
];

const channel = (colour: string, at: number) => {
  const c = Number.parseInt(colour.slice(at, at + 2), 16) / 255;
  return c <= 0.03928 ? c / 12.92 : ((c + 0.055) / 1.055) ** 2.4;
};
const luminance = (colour: string) => 0.2126 * channel(colour, 1) + 0.7152 * channel(colour, 3) + 0.0722 * channel(colour, 5);

/** The WCAG 2 contrast of two "#RRGGBB" colours, from 1 to 21. */
export function contrastRatio(a: string, b: string): number {
  const [dark, light] = [luminance(a), luminance(b)].toSorted((x, y) => x - y) as [number, number];
  return (light + 0.05) / (dark + 0.05);
}

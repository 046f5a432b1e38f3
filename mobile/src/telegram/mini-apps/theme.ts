import type { td } from '../../tg-core';
import type { Palette } from '../../ui/theme';

type Colours = Pick<Palette, 'background' | 'surface' | 'text' | 'muted' | 'accent' | 'onAccent' | 'danger'>;

/** Replaces a colour that isn't in hex notation. */
const GREY = '#888888';

/** Removes the alpha digits, which neither Telegram nor mini apps support. */
const plain = (colour: string): string => (colour.startsWith('#') ? colour.slice(0, 7) : GREY);

/** The theme in the format of mini apps. */
export const webAppTheme = (colours: Colours) => ({
  bg_color: plain(colours.background),
  secondary_bg_color: plain(colours.surface),
  text_color: plain(colours.text),
  hint_color: plain(colours.muted),
  link_color: plain(colours.accent),
  button_color: plain(colours.accent),
  button_text_color: plain(colours.onAccent),
  destructive_text_color: plain(colours.danger),
});
export type WebAppTheme = ReturnType<typeof webAppTheme>;

/** The theme in TDLib's format. Telegram adds it to the address of a mini app. */
export function tdlibTheme(colours: Colours): td.themeParameters {
  const number = (colour: string) => Number.parseInt(plain(colour).slice(1), 16);
  const { background, surface, text, muted, accent, onAccent, danger } = colours;
  return {
    '@type': 'themeParameters',
    background_color: number(background),
    secondary_background_color: number(surface),
    header_background_color: number(surface),
    bottom_bar_background_color: number(surface),
    section_background_color: number(surface),
    section_separator_color: number(muted),
    text_color: number(text),
    accent_text_color: number(accent),
    section_header_text_color: number(muted),
    subtitle_text_color: number(muted),
    destructive_text_color: number(danger),
    hint_color: number(muted),
    link_color: number(accent),
    button_color: number(accent),
    button_text_color: number(onAccent),
  };
}

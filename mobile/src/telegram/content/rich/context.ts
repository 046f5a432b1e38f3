import type { td } from '../../../tg-core';
import type { Palette } from '../../../ui/theme';
import type { ContentProps } from '../props';

/** What every block of a long post gets. */
export interface RichRenderContext extends ContentProps {
  /** Opens a picture or film of the post in the viewer. */
  openMedia: (block: td.PageBlock) => void;
  rtl: boolean;
  colors: Palette;
  press: (type: td.InlineKeyboardButtonType, label: string) => void;
}

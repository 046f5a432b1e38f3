import type { td } from '../../../tg-core';
import type { Palette } from '../../../ui/theme';
import type { ContentProps } from '../props';

/** The data and callbacks that the blocks of a long post share. */
export interface RichRenderContext extends ContentProps {
  /** Opens a picture or video of the post in the viewer. */
  openMedia: (block: td.PageBlock) => void;
  rtl: boolean;
  colors: Palette;
  press: (type: td.InlineKeyboardButtonType, label: string) => void;
}

import type { ComponentProps } from 'react';
import { View } from './kit';

/** A row of chips or tabs that scrolls sideways, also by the mouse wheel. */
export const ChipStrip = ({ style, ...rest }: ComponentProps<'div'>) => (
  <View
    role="group"
    onWheel={(event) => {
      if (event.deltaX === 0) event.currentTarget.scrollLeft += event.deltaY;
    }}
    {...rest}
    style={{ flex: 'none', flexDirection: 'row', gap: 6, padding: '2px 10px 10px', overflowX: 'auto', scrollbarWidth: 'none', ...style }}
  />
);

import type { ComponentProps } from 'react';
import { View } from './kit';

/** Limits a form in the wide pane to a readable width. */
export const Column = ({ style, ...rest }: ComponentProps<'div'>) => (
  <View {...rest} style={{ flex: 'none', alignSelf: 'center', gap: 14, width: '100%', maxWidth: 560, ...style }} />
);

import type { ComponentProps } from 'react';
import { View } from './kit';

/** Keeps a form in the wide pane as wide as it reads well. */
export const Column = ({ style, ...rest }: ComponentProps<'div'>) => (
  <View {...rest} style={{ flex: 'none', alignSelf: 'center', gap: 14, width: '100%', maxWidth: 560, ...style }} />
);

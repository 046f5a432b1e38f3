import type { ReactNode } from 'react';
import { View } from '../../../kit';
import { useTheme } from '../../../theme';

/** The layout of a settings page that is a list, not a form. */
export const Page = ({ children, ...rest }: { children: ReactNode; role?: string; 'aria-label'?: string }) => (
  <View {...rest} style={{ flex: 1, gap: 12, padding: '8px 20px 20px', overflowY: 'auto', backgroundColor: useTheme().panel }}>
    {children}
  </View>
);

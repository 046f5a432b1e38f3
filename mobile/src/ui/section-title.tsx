import type { ReactNode } from 'react';
import { useTheme } from './theme';
import { TYPE } from './tokens';

/** The heading of a group of settings. */
export const SectionTitle = ({ children }: { children: ReactNode }) => (
  <h2 style={{ margin: '8px 0 0', fontSize: TYPE.title, fontWeight: 700, lineHeight: 1.25, color: useTheme().text }}>{children}</h2>
);

import type { ReactNode } from 'react';
import { useTheme } from '../../ui/theme';
import { TYPE } from '../../ui/tokens';

/** The text in the bubble of a message that can't be shown. */
export const Muted = ({ children }: { children: ReactNode }) => (
  <span style={{ color: useTheme().muted, fontSize: TYPE.message, lineHeight: `${TYPE.messageLine}px` }}>{children}</span>
);

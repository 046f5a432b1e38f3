import type { ReactNode } from 'react';
import { Pressable } from './kit';
import { confirmOpenLink } from './open-link';
import { focusRing, useTheme } from './theme';
import { TYPE } from './tokens';

export interface LinkCardProps {
  url: string;
  label: string | undefined;
  gap: number;
  children: ReactNode;
}

/** The frame of a link's preview in a message. */
export function LinkCard({ url, label, gap, children }: LinkCardProps) {
  const { accent } = useTheme();
  return (
    <Pressable
      role="link"
      aria-label={label}
      onPress={() => confirmOpenLink(url)}
      style={({ focused }) => ({
        gap,
        margin: '4px 0 2px',
        paddingInlineStart: 8,
        borderInlineStart: `3px solid ${accent}`,
        fontSize: TYPE.preview,
        overflowWrap: 'anywhere',
        ...focusRing(focused, accent),
      })}
    >
      {children}
    </Pressable>
  );
}

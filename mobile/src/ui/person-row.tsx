import type { ReactNode } from 'react';
import { Pressable, Text, View } from './kit';
import { rowStyle, useTheme } from './theme';
import { TYPE } from './tokens';

export interface PersonRowProps {
  avatar: ReactNode;
  title: string;
  /** A text, or any other content under the title. */
  sub?: ReactNode;
  onPress?: (() => void) | undefined;
  disabled?: boolean | undefined;
  /** If given, the row is a toggle that selects the person. */
  chosen?: boolean | undefined;
  trailing?: ReactNode;
  /** Read out after the name. Defaults to `sub` if that is a string. */
  description?: string | undefined;
  titleColor?: string | undefined;
  titleTestID?: string | undefined;
}

/** A person in a list. */
export function PersonRow({
  avatar,
  title,
  sub,
  onPress,
  disabled = false,
  chosen,
  trailing,
  titleColor,
  titleTestID,
  ...rest
}: PersonRowProps) {
  const { description = typeof sub === 'string' ? sub : undefined } = rest;
  const { text, muted, line, hover, accent } = useTheme();
  const idle = disabled || !onPress;
  return (
    <Pressable
      aria-label={title}
      aria-description={description}
      aria-pressed={chosen}
      disabled={idle}
      onPress={onPress}
      style={({ hovered, focused }) => ({
        ...rowStyle(focused, accent),
        gap: 12,
        minHeight: 64,
        padding: '0 12px',
        borderBottom: `1px solid ${line}`,
        backgroundColor: hovered && !idle ? hover : 'transparent',
        opacity: disabled ? 0.55 : 1,
      })}
    >
      {avatar}
      <View style={{ flex: 1, gap: 2 }}>
        <Text lines={1} data-testid={titleTestID} style={{ fontSize: TYPE.name, fontWeight: 600, color: titleColor ?? text }}>
          {title}
        </Text>
        {typeof sub === 'string' ? (
          <Text lines={1} style={{ fontSize: TYPE.preview, color: muted }}>
            {sub}
          </Text>
        ) : (
          sub
        )}
      </View>
      {trailing}
    </Pressable>
  );
}

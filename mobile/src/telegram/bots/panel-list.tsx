import type { ReactNode } from 'react';
import { arrowKeys } from '../../ui/arrow-keys';
import { Pressable, Text, View } from '../../ui/kit';
import { focusRing, useTheme } from '../../ui/theme';
import { RADIUS, TYPE } from '../../ui/tokens';

export interface PanelListProps {
  maxHeight: number;
  /** Called when the user scrolls to within half the list's height of its end. */
  onEnd?: (() => void) | undefined;
  children: ReactNode;
}

/** A list under the text field. A click on it leaves the focus in the field. */
export function PanelList({ maxHeight, onEnd, children }: PanelListProps) {
  const { panel, line } = useTheme();
  const look = ({ currentTarget: box }: { currentTarget: HTMLElement }) => {
    if (box.scrollHeight - box.scrollTop - box.clientHeight < box.clientHeight / 2) onEnd?.();
  };
  return (
    <View
      role="group"
      onKeyDown={arrowKeys('button')}
      onMouseDown={(event) => event.preventDefault()}
      onScroll={look}
      // A list that is too short to scroll loads more when the user turns the mouse wheel.
      onWheel={(event) => event.deltaY > 0 && look(event)}
      style={{
        maxHeight,
        padding: 4,
        border: `1px solid ${line}`,
        borderRadius: RADIUS.bubble,
        backgroundColor: panel,
        overflow: 'hidden auto',
      }}
    >
      {children}
    </View>
  );
}

export interface PanelRowProps {
  accent?: string | undefined;
  text?: string | undefined;
  muted?: string | undefined;
  onPress: () => void;
}

export function PanelRow({ accent, text, muted, onPress }: PanelRowProps) {
  const colors = useTheme();
  return (
    <Pressable
      onPress={onPress}
      style={({ hovered, focused }) => ({
        ...focusRing(focused, colors.accent),
        flex: 'none',
        padding: '7px 8px',
        borderRadius: 8,
        backgroundColor: hovered || focused ? colors.hover : 'transparent',
        fontSize: TYPE.message,
      })}
    >
      {accent && (
        <Text lines={1} style={{ color: colors.accentText }}>
          {accent}
        </Text>
      )}
      {text && <Text lines={1}>{text}</Text>}
      {muted && (
        <Text lines={1} style={{ fontSize: TYPE.preview, color: colors.muted }}>
          {muted}
        </Text>
      )}
    </Pressable>
  );
}

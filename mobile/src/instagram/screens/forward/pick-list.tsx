import { type ReactNode, useMemo } from 'react';
import { Pressable, View } from '../../../ui/kit';
import { useRowWindow } from '../../../ui/row-window';
import { focusRing, useTheme } from '../../../ui/theme';
import { SIZE } from '../../../ui/tokens';

export interface PickListProps<T> {
  items: readonly T[];
  keyOf: (item: T) => string;
  draw: (item: T) => ReactNode;
  /** For those that can't be chosen, though pressing tells why. */
  dimmed?: (item: T) => boolean;
  disabled: boolean;
  onPick: (item: T) => void;
}

/** Chats to choose from, drawn as far as they are on screen. */
export function PickList<T>({ items, keyOf, draw, dimmed, disabled, onPick }: PickListProps<T>) {
  const { hover, accent } = useTheme();
  const { box, body, starts, total, shown, onScroll } = useRowWindow(useMemo(() => items.map(() => SIZE.rowDesktop), [items]));
  return (
    <View ref={box} onScroll={onScroll} style={{ flex: 1, overflowY: 'auto', scrollbarWidth: 'thin' }}>
      <View ref={body} style={{ flex: 'none', height: total }}>
        {shown.map((at) => {
          const item = items[at]!;
          return (
            <Pressable
              key={keyOf(item)}
              disabled={disabled}
              onPress={() => onPick(item)}
              style={({ hovered, focused }) => ({
                ...focusRing(focused, accent),
                position: 'absolute',
                insetInline: 0,
                top: starts[at],
                backgroundColor: hovered && !disabled ? hover : 'transparent',
                opacity: dimmed?.(item) || disabled ? 0.45 : 1,
              })}
            >
              {draw(item)}
            </Pressable>
          );
        })}
      </View>
    </View>
  );
}

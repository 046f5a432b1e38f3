import { type ReactNode, useMemo } from 'react';
import { Pressable, View } from './kit';
import { useRowWindow } from './row-window';
import { ErrorLine, Hint } from './screen-kit';
import { focusRing, useTheme } from './theme';
import { SIZE } from './tokens';

export interface PickListProps<T> {
  /** Stands above the rows, with what went wrong below it. */
  hint?: string | null;
  error: string | null;
  items: readonly T[];
  keyOf: (item: T) => string;
  draw: (item: T) => ReactNode;
  /** For those that can't be chosen, though pressing tells why. */
  dimmed?: (item: T) => boolean;
  disabled: boolean;
  onPick: (item: T) => void;
}

/** A screen of chats to choose from, drawn as far as they are in view. */
export function PickList<T>({ hint, error, items, keyOf, draw, dimmed, disabled, onPick }: PickListProps<T>) {
  const { panel, hover, accent } = useTheme();
  const { box, body, starts, total, shown, onScroll } = useRowWindow(useMemo(() => items.map(() => SIZE.rowDesktop), [items]));
  return (
    <View style={{ flex: 1, backgroundColor: panel }}>
      <View style={{ flex: 'none', gap: 8, padding: hint || error ? '12px 16px' : 0 }}>
        {hint && <Hint>{hint}</Hint>}
        <ErrorLine text={error} />
      </View>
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
    </View>
  );
}

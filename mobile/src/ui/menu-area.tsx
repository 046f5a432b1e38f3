import { useRef, useState, type ComponentProps } from 'react';
import { t } from '../i18n';
import { View } from './kit';
import { focusRing, useTheme } from './theme';

const LONG_PRESS_MS = 300;
/** A pointer that moves further selects text instead. */
const STILL_PX = 6;

type Open = (() => void) | undefined;

export interface MenuAreaProps extends ComponentProps<typeof View> {
  /** Opens the menu. */
  onMenu: Open;
}

/** The wrapper of a message. A long press, Enter or Space opens its menu. */
export function MenuArea({ onMenu, style, ...rest }: MenuAreaProps) {
  const { accent } = useTheme();
  const [focused, setFocused] = useState(false);
  const press = useLongPress(onMenu);
  return (
    <View
      {...press}
      {...rest}
      tabIndex={onMenu && 0}
      aria-description={onMenu && t('reply')}
      onFocus={(event) => setFocused(event.currentTarget.matches(':focus-visible'))}
      onBlur={() => setFocused(false)}
      onKeyDown={(event) => {
        if (!onMenu || event.target !== event.currentTarget || (event.key !== 'Enter' && event.key !== ' ')) return;
        event.preventDefault();
        onMenu();
      }}
      style={{ ...style, outline: 'none', ...focusRing(focused, accent) }}
    />
  );
}

export const rightClick = (onMenu: Open) => (event: React.MouseEvent) => {
  if (!onMenu) return;
  event.preventDefault();
  onMenu();
};

function useLongPress(onLongPress: Open) {
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const from = useRef({ x: 0, y: 0 });
  const cancel = () => clearTimeout(timer.current);
  return {
    onPointerDown: ({ button, clientX: x, clientY: y }: React.PointerEvent) => {
      cancel();
      if (!onLongPress || button !== 0) return;
      from.current = { x, y };
      timer.current = setTimeout(onLongPress, LONG_PRESS_MS);
    },
    onPointerMove: ({ clientX, clientY }: React.PointerEvent) => {
      if (Math.hypot(clientX - from.current.x, clientY - from.current.y) > STILL_PX) cancel();
    },
    onPointerUp: cancel,
    onPointerCancel: cancel,
    onPointerLeave: cancel,
  };
}

import type { CSSProperties, ReactNode } from 'react';
import { dayLabel } from '../core/labels';
import type { Store } from '../core/store';
import { useLocale } from '../i18n/use-locale';
import { View } from './kit';
import { MenuArea, rightClick } from './menu-area';
import { useTheme } from './theme';
import { TYPE } from './tokens';
import { useTimedValue } from './use-timed-value';
import { useStore } from './use-store';

const useLook = (): CSSProperties => {
  const { dateChip, line, muted } = useTheme();
  return {
    maxWidth: '80%',
    padding: '4px 12px',
    border: `1px solid ${line}`,
    borderRadius: 14,
    backgroundColor: dateChip,
    color: muted,
    fontSize: TYPE.meta,
    fontWeight: 700,
    textAlign: 'center',
  };
};

export interface DateChipProps {
  /** In seconds since 1970. */
  at: number;
  /** Floats over the feed, closer to its edge. */
  sticky?: boolean;
}

/** The date above the messages of a day. */
export function DateChip({ at, sticky = false }: DateChipProps) {
  useLocale();
  const label = useTimedValue(() => dayLabel(at));
  return (
    <View style={{ alignItems: 'center', padding: `${sticky ? 2 : 8}px 0` }}>
      <View role="heading" aria-level={2} style={{ ...useLook(), backdropFilter: 'blur(8px)' }}>
        {label}
      </View>
    </View>
  );
}

export interface ServiceChipProps {
  /** Opens the message's menu, if it has one. */
  onMenu?: (() => void) | undefined;
  children: ReactNode;
}

/** A system message between the bubbles, such as "Anna joined". */
export const ServiceChip = ({ onMenu, children }: ServiceChipProps) => (
  <View style={{ alignItems: 'center', padding: '8px 0' }}>
    <MenuArea onMenu={onMenu} role={onMenu && 'note'} onContextMenu={rightClick(onMenu)} style={useLook()}>
      {children}
    </MenuArea>
  </View>
);

/** The day of the topmost visible message. A component of its own, since it changes while the list scrolls. */
export function StickyDay({ day }: { day: Store<number | null> }) {
  const at = useStore(day);
  return (
    at !== null && (
      <View aria-hidden style={{ position: 'absolute', top: 2, left: 0, right: 0, pointerEvents: 'none' }}>
        <DateChip at={at} sticky />
      </View>
    )
  );
}

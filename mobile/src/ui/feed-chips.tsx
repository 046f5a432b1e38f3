import type { ReactNode } from 'react';
import { dayLabel } from '../core/labels';
import type { Store } from '../core/store';
import { useLocale } from '../i18n/use-locale';
import { View } from './kit';
import { useTheme } from './theme';
import { TYPE } from './tokens';
import { useMoment } from './use-moment';
import { useStore } from './use-store';

interface ChipProps {
  heading?: boolean;
  gap?: number;
  children: ReactNode;
}

function Chip({ heading = false, gap = 8, children }: ChipProps) {
  const { dateChip, line, muted } = useTheme();
  return (
    <View style={{ alignItems: 'center', padding: `${gap}px 0` }}>
      <View
        role={heading ? 'heading' : undefined}
        aria-level={heading ? 2 : undefined}
        style={{
          maxWidth: '80%',
          padding: '4px 12px',
          border: `1px solid ${line}`,
          borderRadius: 14,
          backgroundColor: dateChip,
          backdropFilter: heading ? 'blur(8px)' : undefined,
          color: muted,
          fontSize: TYPE.meta,
          fontWeight: 700,
          textAlign: 'center',
        }}
      >
        {children}
      </View>
    </View>
  );
}

export interface DateChipProps {
  /** In seconds since 1970. */
  at: number;
  /** Floats over the feed, closer to its edge. */
  sticky?: boolean;
}

/** The day that the messages under it were written on. */
export function DateChip({ at, sticky = false }: DateChipProps) {
  useLocale();
  const label = useMoment(() => dayLabel(at));
  return (
    <Chip heading gap={sticky ? 2 : 8}>
      {label}
    </Chip>
  );
}

/** A line between the bubbles that nobody wrote. */
export const ServiceChip = ({ children }: { children: ReactNode }) => <Chip>{children}</Chip>;

/** The day of the topmost message. Draws alone, since it changes while the list scrolls. */
export function StickyDay({ day }: { day: Store<number | null> }) {
  const at = useStore(day, (value) => value);
  return (
    at !== null && (
      <View aria-hidden style={{ position: 'absolute', top: 2, left: 0, right: 0, pointerEvents: 'none' }}>
        <DateChip at={at} sticky />
      </View>
    )
  );
}

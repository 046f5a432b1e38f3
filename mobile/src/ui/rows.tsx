import type { ReactNode } from 'react';
import { t } from '../i18n';
import { Icon, type IconName } from './icon';
import { Text, View } from './kit';
import { useTheme } from './theme';
import { SIZE, TYPE } from './tokens';
import { VISUALLY_HIDDEN } from './visually-hidden';

/** "rail": a row of the narrow sidebar, with only the avatar and the counters. */
export type RowVariant = 'phone' | 'desktop' | 'rail';

export const avatarSize = (variant: RowVariant): number => (variant === 'phone' ? SIZE.avatarPhone : SIZE.avatarDesktop);
export const markSize = (variant: RowVariant): number => (variant === 'phone' ? SIZE.markPhone : SIZE.markDesktop);

export interface ListRowProps {
  variant: RowVariant;
  selected: boolean;
  avatar: ReactNode;
  title: string;
  /** Shown after the title. */
  after?: ReactNode;
  preview: ReactNode;
  time: string;
  /** Shown before the time. */
  before?: ReactNode;
  badges?: ReactNode;
}

/** A chat of any source in a list. The button around it draws the highlight of the open chat: drawn here, it would cover the focus ring. */
export function ListRow({ variant, selected, avatar, title, after, preview, time, before, badges }: ListRowProps) {
  const colors = useTheme();
  if (variant === 'rail')
    return (
      <View style={{ width: SIZE.sidebar.rail, height: 62, alignItems: 'center', justifyContent: 'center' }}>
        <span style={VISUALLY_HIDDEN}>{title}</span>
        {avatar}
        <View style={{ position: 'absolute', top: 4, right: 6, flexDirection: 'row', gap: 2 }}>{badges}</View>
      </View>
    );
  const phone = variant === 'phone';
  const hairline = `1px solid ${selected ? 'transparent' : colors.line}`;
  const quiet = selected ? colors.onAccent : colors.muted;
  return (
    <View
      style={{
        flexDirection: 'row',
        alignItems: 'center',
        gap: 10,
        padding: '0 12px',
        ...(phone ? { minHeight: SIZE.rowPhone } : { height: SIZE.rowDesktop, borderBottom: hairline }),
      }}
    >
      <View
        style={{
          flex: 1,
          flexDirection: 'row',
          alignItems: 'center',
          gap: 8,
          ...(phone && { alignSelf: 'stretch', borderBottom: hairline }),
        }}
      >
        <View style={{ flex: 1, gap: 3 }}>
          <View style={{ flexDirection: 'row', alignItems: 'center', gap: 4 }}>
            <Text
              lines={1}
              style={{
                minWidth: 0,
                fontSize: TYPE.name,
                lineHeight: '20px',
                fontWeight: 600,
                color: selected ? colors.onAccent : colors.text,
              }}
            >
              {title}
            </Text>
            {after}
          </View>
          {typeof preview === 'string' ? <PreviewText color={quiet}>{preview}</PreviewText> : preview}
        </View>
        <View style={{ flex: 'none', minWidth: 42, alignItems: 'flex-end', gap: 3 }}>
          <View style={{ flexDirection: 'row', alignItems: 'center', gap: 3, height: 20 }}>
            {before}
            <Text style={{ fontSize: TYPE.meta, whiteSpace: 'nowrap', fontVariantNumeric: 'tabular-nums', color: quiet }}>{time}</Text>
          </View>
          <View style={{ flexDirection: 'row', gap: 4, minHeight: 20 }}>{badges}</View>
        </View>
      </View>
      {/* First on screen, but last in the DOM: screen readers begin with the title. */}
      <View style={{ order: -1, flex: 'none' }}>{avatar}</View>
    </View>
  );
}

/** The line under a row's title. Keeps its height when empty, so that the titles of all rows align. */
export const PreviewText = ({ color, children }: { color: string; children?: ReactNode }) => (
  <Text lines={1} style={{ minHeight: 20, fontSize: TYPE.preview, lineHeight: '20px', color }}>
    {children}
  </Text>
);

/** A small icon with a meaning of its own, such as "muted" or "pinned". */
export const RowMark = ({ icon, label, color }: { icon: IconName; label: string; color: string }) => (
  <span role="img" aria-label={label} aria-description="" title={label} style={{ flex: 'none', display: 'flex' }}>
    <Icon name={icon} size={14} color={color} />
  </span>
);

export interface BadgeProps {
  count: number;
  /** "danger" is placed on the corner of the parent element. */
  tone?: 'accent' | 'muted' | 'danger';
  /** The colour of the border around a "danger" badge. */
  ring?: string;
}

const MOST = 999;

/** An unread counter. Renders nothing for 0. */
export function Badge({ count, tone = 'accent', ring }: BadgeProps) {
  const { accentFill, onAccent, badgeMuted, onBadgeMuted, dangerFill, panel } = useTheme();
  if (!(count > 0)) return null;
  const shape =
    tone === 'danger'
      ? ({
          position: 'absolute',
          top: -5,
          right: -4,
          height: 18,
          minWidth: 18,
          borderRadius: 10,
          border: `2px solid ${ring ?? panel}`,
          fontSize: 10,
          fontWeight: 700,
          backgroundColor: dangerFill,
          color: onAccent,
          pointerEvents: 'none',
        } as const)
      : {
          height: 20,
          minWidth: 20,
          borderRadius: 11,
          fontSize: 11,
          fontWeight: 800,
          backgroundColor: tone === 'muted' ? badgeMuted : accentFill,
          color: tone === 'muted' ? onBadgeMuted : onAccent,
        };
  return (
    <span
      style={{
        boxSizing: 'border-box',
        flex: 'none',
        display: 'flex',
        alignItems: 'center',
        justifyContent: 'center',
        padding: tone === 'danger' ? '0 3px' : '0 6px',
        lineHeight: 1,
        fontVariantNumeric: 'tabular-nums',
        ...shape,
      }}
    >
      {count > MOST ? `${MOST}+` : count}
    </span>
  );
}

export interface SourceBadgeProps {
  size: number;
  /** The colour of the border, which separates the mark from the avatar. */
  ring?: string | undefined;
  label: string;
  children?: ReactNode;
}

/** The round mark on an avatar that shows the chat's source. */
export function SourceBadge({ size, ring, label, children }: SourceBadgeProps) {
  const { sourceMark, panel } = useTheme();
  return (
    <View
      role="img"
      aria-label={label}
      style={{
        position: 'absolute',
        right: -1,
        bottom: -1,
        width: size,
        height: size,
        alignItems: 'center',
        justifyContent: 'center',
        border: `2px solid ${ring ?? panel}`,
        borderRadius: '50%',
        backgroundColor: sourceMark,
      }}
    >
      {children}
    </View>
  );
}

/** Marks the organisation's own chats, which are encrypted from end to end. */
export const OursMark = ({ size = SIZE.markDesktop, ring }: { size?: number; ring?: string | undefined }) => (
  <SourceBadge size={size} ring={ring} label={t('shell_source_ours')}>
    <Icon name="lock" size={Math.round(0.55 * size)} color={useTheme().onAccent} strokeWidth={2.2} />
  </SourceBadge>
);

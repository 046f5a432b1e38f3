import { t } from '../i18n';
import { Icon } from './icon';
import { Pressable, Text } from './kit';
import { rowStyle, useTheme } from './theme';
import { TYPE } from './tokens';

export interface ScheduledBarProps {
  count: number;
  /** Whether a scheduled message couldn't be sent. */
  failed?: boolean;
  onPress: () => void;
}

/** The bar above an open chat that tells how many scheduled messages it has. */
export function ScheduledBar({ count, failed = false, onPress }: ScheduledBarProps) {
  const { surface, border, hover, accent, accentText, danger } = useTheme();
  if (count === 0) return null;
  return (
    <Pressable
      onPress={onPress}
      style={({ hovered, focused }) => ({
        ...rowStyle(focused, accent),
        flex: 'none',
        gap: 8,
        padding: '8px 16px',
        borderBottom: `1px solid ${border}`,
        backgroundColor: hovered ? hover : surface,
        fontSize: TYPE.preview,
        fontWeight: 600,
      })}
    >
      <Icon name="clock" size={14} color={accent} />
      <Text lines={1} style={{ flex: 1, color: accentText }}>
        {t('scheduled_count', { count })}
      </Text>
      {failed && <Text style={{ flex: 'none', color: danger }}>{t('scheduled_has_failed')}</Text>}
    </Pressable>
  );
}

import { t } from '../../../i18n';
import type { Navigation } from '../../../ui/stack';
import { Icon } from '../../../ui/icon';
import { Pressable, Text } from '../../../ui/kit';
import { rowStyle, useTheme } from '../../../ui/theme';
import { TYPE } from '../../../ui/tokens';
import type { Conversation } from '../../conversation/conversation';
import { useScheduled } from './use-scheduled';

/** Says over an open chat that messages of the user still wait to go out. */
export function ScheduledBar({ conversation, navigation }: { conversation: Conversation; navigation: Navigation }) {
  const { surface, border, hover, accent, accentText, danger } = useTheme();
  const { items } = useScheduled(conversation);
  if (items.length === 0) return null;
  const failed = items.some((item) => item.row.failed);
  return (
    <Pressable
      onPress={() => navigation.navigate('Scheduled', { id: conversation.id })}
      style={({ hovered, focused }) => ({
        ...rowStyle(focused, accent),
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
        {t('scheduled_count', { count: items.length })}
      </Text>
      {failed && <Text style={{ flex: 'none', color: danger }}>{t('scheduled_has_failed')}</Text>}
    </Pressable>
  );
}

import { memo } from 'react';
import { formatTime } from '../../../core/labels';
import { t } from '../../../i18n';
import { useLocale } from '../../../i18n/use-locale';
import { PreviewText, RowMark } from '../../../ui/rows';
import { Icon } from '../../../ui/icon';
import { Pressable, Text, View } from '../../../ui/kit';
import { rowStyle, useTheme } from '../../../ui/theme';
import { SIZE, TYPE } from '../../../ui/tokens';
import { useTimedValue } from '../../../ui/use-timed-value';
import { mutedNow } from '../../list/mute';
import { type TopicRow, topicTitle } from '../../topics/topics';

export interface TopicRowViewProps {
  topic: TopicRow;
  /** The time until which the whole chat is muted, in seconds since 1970. */
  chatMuted: number | null;
  onOpen: (topic: TopicRow) => void;
  onMenu: (topic: TopicRow) => void;
}

const MAX_BADGE = 99;

/** One topic in the list of a forum. */
export const TopicRowView = memo(function TopicRowView({ topic, chatMuted, onOpen, onMenu }: TopicRowViewProps) {
  useLocale();
  const { text, muted, line, hover, accent, onAccent } = useTheme();
  const quiet = useTimedValue(() => mutedNow(topic.muted_until));
  const chatQuiet = useTimedValue(() => mutedNow(chatMuted));
  const time = useTimedValue(() => (topic.last ? formatTime(topic.last.created_at) : ''));
  return (
    <Pressable
      onPress={() => onOpen(topic)}
      onLongPress={() => onMenu(topic)}
      onContextMenu={(event) => {
        event.preventDefault();
        onMenu(topic);
      }}
      style={({ hovered, focused }) => ({
        ...rowStyle(focused, accent),
        gap: 12,
        minHeight: SIZE.rowPhone,
        padding: '0 16px',
        borderBottom: `1px solid ${line}`,
        backgroundColor: hovered ? hover : 'transparent',
      })}
    >
      <View aria-hidden style={{ flex: 'none', width: 36, alignItems: 'center', fontSize: 26, lineHeight: '36px', color: muted }}>
        {topic.icon}
      </View>
      <View style={{ flex: 1, gap: 2 }}>
        <View style={{ flexDirection: 'row', alignItems: 'center', gap: 6 }}>
          <Text lines={1} style={{ fontSize: 17, fontWeight: 600, lineHeight: '22px', color: text }}>
            {topicTitle(topic)}
          </Text>
          {topic.closed && <RowMark icon="lock" label={t('topic_closed_mark')} color={muted} />}
          {quiet && <RowMark icon="bell-off" label={t('muted')} color={muted} />}
          {topic.pinned_order !== null && <RowMark icon="pin" label={t('pinned')} color={muted} />}
        </View>
        <PreviewText color={muted}>{topic.preview}</PreviewText>
      </View>
      <View style={{ flex: 'none', alignItems: 'flex-end', gap: 4, minHeight: 42 }}>
        <Text style={{ fontSize: TYPE.preview, lineHeight: '18px', fontVariantNumeric: 'tabular-nums', color: muted }}>{time}</Text>
        <View style={{ flexDirection: 'row', gap: 4 }}>
          {topic.mentions > 0 && (
            <Mark label={t('topic_mentions')}>
              <Icon name="at-sign" size={13} strokeWidth={2.4} color={onAccent} />
            </Mark>
          )}
          {topic.unread > 0 && <Mark muted={quiet || chatQuiet}>{topic.unread > MAX_BADGE ? `${MAX_BADGE}+` : topic.unread}</Mark>}
        </View>
      </View>
    </Pressable>
  );
});

function Mark({ muted = false, label, children }: { muted?: boolean; label?: string; children: React.ReactNode }) {
  const { accentFill, onAccent, badgeMuted, onBadgeMuted } = useTheme();
  return (
    <View
      role={label && 'img'}
      aria-label={label}
      title={label}
      style={{
        minWidth: 22,
        height: 22,
        alignItems: 'center',
        justifyContent: 'center',
        padding: '0 6px',
        borderRadius: 11,
        backgroundColor: muted ? badgeMuted : accentFill,
        fontSize: 12,
        fontWeight: 700,
        fontVariantNumeric: 'tabular-nums',
        color: muted ? onBadgeMuted : onAccent,
      }}
    >
      {children}
    </View>
  );
}
